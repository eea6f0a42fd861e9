import { ExternalLink, LogOut } from 'lucide-react';
import { desktop, WEB_URL } from '../../api/platform';
import { Button } from '../../kit/button';
import { SettingsCard } from '../../kit/settings/settings-card';
import { useAuth } from '../../state/auth';
import { ProfileEditCard } from '../../widgets/account/profile-edit-card';
import { useSignOut } from '../../widgets/account/use-sign-out';
import { VoiceApprovalCard } from '../../widgets/account/voice-approval-card';
import { AccountPage } from './account-page';

export function ProfileScreen() {
  const { user } = useAuth();
  const signOut = useSignOut();
  if (!user) return null;
  const { version, isDev } = desktop.launch;
  return (
    <AccountPage label="Account" title="Your profile">
      <ProfileEditCard />
      <SettingsCard
        title="Email and sign-in"
        description={user.email}
        action={
          <Button icon={ExternalLink} onClick={() => void desktop.openExternal(`${WEB_URL}/profile`)}>
            Manage account
          </Button>
        }
      />
      <VoiceApprovalCard />
      <footer className="flex items-center justify-between gap-3 text-sm text-muted">
        Nuvra for desktop {version}
        {isDev && ' (development)'}
        <Button icon={LogOut} onClick={() => void signOut()}>
          Sign out
        </Button>
      </footer>
    </AccountPage>
  );
}
