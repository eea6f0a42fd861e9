import { useParams } from '../../api/tab-nav';
import { useAuth } from '../../state/auth';
import { DocReader } from '../../widgets/docs/doc-reader';

export function DocScreen() {
  const { id = '' } = useParams();
  const { user } = useAuth();
  return <DocReader docId={id} publicMode={!user} />;
}
