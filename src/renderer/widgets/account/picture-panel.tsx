import { Camera, LoaderCircle, Trash2 } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import { Button } from '../../kit/button';
import { FileInput } from '../../kit/file-input';
import { Panel } from '../../kit/panel';
import { StatusLine } from '../../kit/settings/status-line';
import { toAvatarDataUrl } from '../../lib/to-avatar-data-url';
import { useActions } from '../../lib/use-action';

interface Props {
  /** What the buttons call it. */
  noun: 'photo' | 'picture';
  /** What the sentences of a failure call it. */
  subject: string;
  storedUrl: string | null | undefined;
  /** Draws the picture, or what stands in for none. */
  draw: (url: string | null | undefined) => ReactNode;
  /** The corner radius of what `draw` draws. */
  radius: number;
  canChange?: boolean;
  /** Both may answer a notice. */
  upload: (dataUrl: string) => Promise<string | undefined>;
  remove: () => Promise<string | undefined>;
  badge?: ReactNode;
  /** The name and what else stands beside the picture. */
  children: ReactNode;
}

/** The picture of a person or a workspace beside its name, with the buttons that change it. */
export function PicturePanel(props: Props) {
  const { noun, subject, storedUrl, draw, radius, canChange = true, upload, remove, badge, children } = props;
  const chooser = useRef<HTMLInputElement>(null);
  const [preview, setPreview] = useState<string | null>(null);
  const { run, pending, error, notice } = useActions<'picture'>();
  const isBusy = pending.length > 0;
  const url = preview ?? storedUrl;

  const choose = (file: File) =>
    run('picture', `Couldn't update ${subject}`, async () => {
      try {
        const dataUrl = await toAvatarDataUrl(file);
        setPreview(dataUrl);
        return await upload(dataUrl);
      } catch (error) {
        setPreview(null);
        throw error;
      }
    });
  const clear = () =>
    run('picture', `Couldn't remove ${subject}`, async () => {
      const notice = await remove();
      setPreview(null);
      return notice;
    });

  return (
    <Panel className="flex items-start gap-4 p-4">
      <div className="relative flex shrink-0">
        {draw(url)}
        {isBusy && (
          <span
            className="absolute inset-0 flex items-center justify-center bg-black/40 text-white"
            style={{ borderRadius: radius }}
          >
            <LoaderCircle size={18} className="animate-spin" />
          </span>
        )}
      </div>
      <div className="min-w-0 flex-1 self-center">
        {children}
        {canChange && (
          <div className="mt-2.5 flex flex-wrap items-center gap-2">
            <FileInput
              ref={chooser}
              accept="image/png,image/jpeg,image/webp,image/gif"
              onFiles={([file]) => file && choose(file)}
            />
            <Button size="sm" icon={Camera} disabled={isBusy} onClick={() => chooser.current?.click()}>
              {url ? 'Change' : 'Upload'} {noun}
            </Button>
            {url && (
              <Button size="sm" variant="danger" icon={Trash2} disabled={isBusy} onClick={clear}>
                Remove
              </Button>
            )}
            <StatusLine error={error} notice={notice} />
          </div>
        )}
      </div>
      {badge}
    </Panel>
  );
}
