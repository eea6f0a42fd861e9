/*
 * Shows the editor for a new skill. Saving leads to the skill's page in `savedIn`, the workspace
 * reported by the editor, while cancelling returns to the list of `org`.
 */
import { useRouter } from '../../navigation/router';
import { SkillEditor } from './editor/skill-editor';
import { EditorPage } from './editor-page';
import { skillsHref } from './labels';

export function SkillCreateScreen() {
  const router = useRouter();
  return (
    <EditorPage name="New">
      {(org) => (
        <SkillEditor
          org={org}
          onSaved={({ id }, savedIn) => router.push(skillsHref(savedIn, id))}
          onCancel={() => router.push(skillsHref(org))}
        />
      )}
    </EditorPage>
  );
}
