/*
 * Shows the editor for the skill whose id is in the route; `key` gives each id an editor with
 * state of its own, and deleting or cancelling leads back to the list.
 */
import { useParams } from '../../api/tab-nav';
import { useRouter } from '../../navigation/router';
import { SkillEditor } from './editor/skill-editor';
import { EditorPage } from './editor-page';
import { skillsHref } from './labels';

export function SkillDetailScreen() {
  const { id } = useParams();
  const router = useRouter();
  return (
    <EditorPage name="Skill">
      {(org) => {
        const toList = () => router.push(skillsHref(org));
        return <SkillEditor key={id} skillId={id || undefined} org={org} onDeleted={toList} onCancel={toList} />;
      }}
    </EditorPage>
  );
}
