import { Check, Link, LoaderCircle, Share } from 'lucide-react';
import { useState } from 'react';
import { DOC_SLUG_MAX, type Doc, type DocVisibility, slugifyDocTitle, visibilitiesOf } from '../../../common/docs';
import { isFailure } from '../../../common/failure-codes';
import { docShareUrl, setDocVisibility } from '../../api/docs';
import { Button } from '../../kit/button';
import { Form } from '../../kit/form';
import { Input } from '../../kit/input';
import { Popover } from '../../kit/popover';
import { StatusLine } from '../../kit/settings/status-line';
import { useAction } from '../../lib/use-action';
import { useFlash } from '../../lib/use-flash';
import { linkReach } from '../invites/local-link-note';
import { visibilityLook } from './visibility';

const COPIED_MS = 1800;

/** Who may open a doc, and its link. */
export function DocShareMenu({ doc, onChange }: { doc: Doc; onChange: (doc: Doc) => void }) {
  const { run, pending, error, setError } = useAction(doc.id, 'Failed to update sharing');
  const [wanted, setWanted] = useState<DocVisibility | null>(null);
  /** Null unless another public name must be chosen. */
  const [slug, setSlug] = useState<string | null>(null);
  const [copied, showCopied] = useFlash(COPIED_MS);

  const choose = (visibility: DocVisibility) => {
    if (visibility === doc.visibility || pending) return;
    setWanted(visibility);
    setSlug(null);
    const request = () =>
      setDocVisibility(doc.id, visibility).catch((failure) => {
        if (visibility === 'public' && isFailure(failure, 'slug_refused')) setSlug(slugifyDocTitle(doc.title));
        throw failure;
      });
    void run(request, onChange);
  };
  const saveSlug = (draft: string) =>
    run(
      () => setDocVisibility(doc.id, 'public', draft),
      (shared) => {
        setSlug(null);
        onChange(shared);
      },
    );
  const copy = () =>
    navigator.clipboard
      .writeText(docShareUrl(doc.slug || doc.id))
      .then(showCopied, () => setError("Couldn't copy the link"));

  return (
    <Popover
      role="dialog"
      label="Share doc"
      align="end"
      className="w-80"
      trigger={
        <Button variant="primary" title="Share" aria-label="Share doc" className="ml-1.5 rounded-full px-3.5">
          <span className="max-sm:hidden">Share</span>
          <Share size={14} className="sm:hidden" />
        </Button>
      }
    >
      <h2 className="px-2 pt-2 pb-1.5 text-ui font-medium">Who can open this doc</h2>
      {visibilitiesOf(doc).map((visibility) => (
        <Visibility
          key={visibility}
          visibility={visibility}
          isCurrent={visibility === doc.visibility}
          isSaving={pending && visibility === wanted}
          disabled={!doc.canManage || pending}
          onChoose={() => choose(visibility)}
        />
      ))}
      <div className="flex flex-col gap-2 px-2 py-1.5 text-sm text-muted empty:hidden">
        {doc.visibility === 'public' && doc.slug && (
          <p>
            Public link: <span className="font-mono break-all text-secondary">/docs/{doc.slug}</span>
          </p>
        )}
        {slug !== null && (
          <Form onSubmit={() => slug.trim() && saveSlug(slug.trim())}>
            <p>That slug is taken. Choose another:</p>
            <div className="mt-1.5 flex items-center gap-1.5 font-mono">
              /docs/
              <Input
                autoFocus
                aria-label="Public slug"
                value={slug}
                maxLength={DOC_SLUG_MAX}
                spellCheck={false}
                onChange={(event) => setSlug(event.target.value)}
              />
              <Button type="submit" disabled={!slug.trim() || pending} className="font-sans">
                Use
              </Button>
            </div>
          </Form>
        )}
        {!doc.canManage && (
          <p>{doc.roomId ? 'Only the room owner or editors can change this.' : 'Only the creator can change this.'}</p>
        )}
        <StatusLine error={error} />
      </div>
      <div className="-mx-1 mt-1 flex items-center gap-2.5 border-t border-line px-2 pt-2 pb-1">
        <Button icon={copied ? Check : Link} onClick={copy} className="flex-1">
          {copied ? 'Link copied' : 'Copy link'}
        </Button>
        <span className="text-xs text-faint empty:hidden">{linkReach()}</span>
      </div>
    </Popover>
  );
}

interface VisibilityProps {
  visibility: DocVisibility;
  isCurrent: boolean;
  isSaving: boolean;
  disabled: boolean;
  onChoose: () => void;
}

function Visibility({ visibility, isCurrent, isSaving, disabled, onChoose }: VisibilityProps) {
  const { icon: Icon, choice, hint } = visibilityLook(visibility);
  return (
    <button
      type="button"
      aria-pressed={isCurrent}
      disabled={disabled}
      onClick={onChoose}
      className="flex shrink-0 items-center gap-2.5 rounded-sm px-2 py-1.5 text-left transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control disabled:pointer-events-none disabled:not-aria-pressed:opacity-50"
    >
      <Icon size={16} className="shrink-0 text-muted" />
      <span className="min-w-0 flex-1">
        <span className="block text-ui">{choice}</span>
        <span className="block text-xs text-muted">{hint}</span>
      </span>
      {isSaving && <LoaderCircle size={14} className="animate-spin text-muted" />}
      {isCurrent && <Check size={14} strokeWidth={2} className="text-accent" />}
    </button>
  );
}
