import { BookOpen, FileText, Image, type LucideIcon, NotebookText, Pencil, Plug } from 'lucide-react';
import type { PromptAction } from '../prompt/actions-menu';

interface Options {
  hasRoom: boolean;
  canPlove: boolean;
  isUploading: boolean;
  hasSkills: boolean;
  hasHostedTools: boolean;
}

const action = (
  value: string,
  Icon: LucideIcon,
  label: string,
  description: string,
  disabled: boolean,
): PromptAction => ({
  value,
  label,
  description,
  disabled,
  icon: <Icon size={16} className="shrink-0" />,
});

/** What the "+" menu of the composer offers. */
export function composerActions({
  hasRoom,
  canPlove,
  isUploading,
  hasSkills,
  hasHostedTools,
}: Options): PromptAction[] {
  const canAttach = hasRoom && canPlove && !isUploading;
  return [
    action(
      'draw',
      Pencil,
      'Draw whiteboard',
      'Sketch an idea on the whiteboard and attach the picture.',
      !hasRoom || isUploading,
    ),
    action('image', Image, 'Attach image', 'Screenshots and visual references.', !canAttach),
    ...(hasRoom
      ? [
          action(
            'skills',
            BookOpen,
            'Skills',
            hasSkills ? 'Attach reusable instructions to this agent.' : "Open an agent's chat to attach skills to it.",
            !hasSkills || !canPlove,
          ),
        ]
      : []),
    ...(hasHostedTools
      ? [action('instant', Plug, 'Hosted tools', 'Use connected apps and hosted actions.', !canPlove)]
      : []),
    action('file', FileText, 'Add context', 'PDF, markdown, or other documents.', !canAttach),
    action('doc', NotebookText, 'Attach doc', 'Let the agent read a doc with plove_read_doc.', !hasRoom || !canPlove),
  ];
}
