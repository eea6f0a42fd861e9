import { X } from 'lucide-react';
import { useState } from 'react';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { ROOM_CHAT_COLUMN_CLASS } from '../../../kit/chat-column';
import { IconButton } from '../../../kit/icon-button';
import { cn } from '../../../lib/cn';
import { readStored, writeStored } from '../../../lib/page-storage';
import { useStore } from '../../../lib/store';
import { knowledgeHref } from '../../../navigation/knowledge-href';
import { Link } from '../../../navigation/router';
import { questionsLeft } from './ask-state';
import type { AskStore } from './ask-store';

/** The last failure, else the last notice. It stands outside what scrolls, where the end of a long conversation hides nothing. */
export function ErrorLine({ ask }: { ask: AskStore }) {
  const error = useStore(ask, (state) => state.error);
  const notice = useStore(ask, (state) => state.notice);
  const isLoaded = useStore(ask, ({ settings }) => settings !== null);
  if (!error && !notice) return null;
  const button = (label: string, onClick: () => void) => (
    <Button size="sm" variant="ghost" className="-my-1 text-inherit" onClick={onClick}>
      {label}
    </Button>
  );
  return (
    <div className={cn(ROOM_CHAT_COLUMN_CLASS, 'pb-2')}>
      <Banner
        tone={error ? 'danger' : 'neutral'}
        // Without the settings nothing can be asked, so there the way on stays.
        action={isLoaded ? button('Dismiss', ask.dismiss) : button('Try again', ask.load)}
      >
        {error || notice}
      </Banner>
    </div>
  );
}

/** Whoever has read that the model's key is missing needn't read it again. */
const CLOSED = 'ardix-key-note-closed';

/** Why there are no answers, or lesser ones. */
export function SetupNotes({ ask, canManage }: { ask: AskStore; canManage: boolean }) {
  const response = useStore(ask, (state) => state.settings);
  const [isClosed, setClosed] = useState(() => readStored(CLOSED) !== null);
  const close = () => {
    writeStored(CLOSED, '1');
    setClosed(true);
  };
  if (!response) return null;
  const { settings, modelConfigured, brainConfigured } = response;
  const key = settings.provider === 'anthropic' ? 'ASK_NUVRA_ANTHROPIC_API_KEY' : 'ASK_NUVRA_OPENAI_API_KEY';
  return (
    <div className="flex flex-col gap-2 text-pretty">
      {!settings.enabled && (
        <Banner tone="warning">
          Ardix is turned off for this workspace. An owner or admin can enable it in Settings.
        </Banner>
      )}
      {settings.enabled && questionsLeft(response) === 0 && (
        <Banner tone="warning">
          You've reached today's limit of {settings.dailyLimitOverride} questions. It resets at midnight UTC.
        </Banner>
      )}
      {settings.enabled && !modelConfigured && !isClosed && (
        <Banner
          tone="neutral"
          action={<IconButton icon={X} size="sm" label="Don't show this again" className="-my-1" onClick={close} />}
        >
          {canManage ? (
            <>
              Ardix's answer key isn't set on the server. Add{' '}
              <code className="rounded-xs bg-control px-1 font-mono text-xs">{key}</code> to enable written answers.
              Answers stay extractive until then.
            </>
          ) : (
            "Ardix isn't configured yet. Answers stay extractive until a workspace admin enables it."
          )}
        </Banner>
      )}
      {!brainConfigured && (
        <Banner tone="neutral">
          Team memory isn't connected yet, so answers can only use recent activity.{' '}
          <Link href={knowledgeHref(ask.orgId, 'settings')} className="text-accent-text hover:underline">
            Connect Supermemory →
          </Link>
        </Banner>
      )}
    </div>
  );
}
