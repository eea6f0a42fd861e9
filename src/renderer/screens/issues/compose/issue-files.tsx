import { FileText, Paperclip, X } from 'lucide-react';
import { MAX_ISSUE_ATTACHMENTS } from '../../../../common/issues';
import { Chip } from '../../../kit/chip';
import { FileButton } from '../../../kit/file-input';
import { IconButton } from '../../../kit/icon-button';
import { useObjectUrl } from '../../../lib/use-object-url';
import { fileKey, withFiles } from './issue-draft';

interface Props {
  files: File[];
  onChange: (files: File[]) => void;
}

export function AttachButton({ files, onChange }: Props) {
  return (
    <div className="mr-auto -ml-2 flex items-center gap-1 text-xs text-muted tabular-nums">
      <FileButton
        icon={Paperclip}
        label="Attach files"
        multiple
        accept="image/*,.pdf,.txt,.md,.json"
        onFiles={(picked) => onChange(withFiles(files, picked))}
      />
      {files.length > 0 && `${files.length}/${MAX_ISSUE_ATTACHMENTS} attached`}
    </div>
  );
}

export function FileChips({ files, onChange }: Props) {
  return (
    <div className="flex flex-wrap gap-1.5 empty:hidden">
      {files.map((file) => (
        <FileChip key={fileKey(file)} file={file} onRemove={() => onChange(files.filter((held) => held !== file))} />
      ))}
    </div>
  );
}

function FileChip({ file, onRemove }: { file: File; onRemove: () => void }) {
  const thumbnail = useObjectUrl(file.type.startsWith('image/') ? file : null);
  return (
    <Chip className="h-8 max-w-52 pr-px pl-1.5">
      {thumbnail ? (
        <img src={thumbnail} alt="" className="size-5 shrink-0 rounded-xs object-cover" />
      ) : (
        <FileText size={14} className="shrink-0 text-muted" />
      )}
      <span className="truncate">{file.name}</span>
      <IconButton size="sm" icon={X} label={`Remove ${file.name}`} tooltip="" className="-ml-1" onClick={onRemove} />
    </Chip>
  );
}
