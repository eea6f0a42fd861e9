import type { ReactNode } from 'react';
import { type MessageCards as Cards, type ChatMessage, cardKindsOf } from '../../../common/chat';
import { AgentAttachments, isMedia, unshownFiles } from './agent-attachments';
import { type AnswerQuestions, ClarifyingQuestionsCard } from './clarifying-questions-card';
import { DocCard } from './doc-card';
import { ActionDraftList } from './drafts/action-draft-list';
import { MessageAttachments } from './message-attachments';
import { GenerativeUi } from './visuals/generative-ui';
import { visualOutline } from './visuals/visual-outline';

interface Props {
  message: ChatMessage;
  /** The text that stands with the cards, and may show some of the files itself. */
  content: string;
  roomId?: string;
  /** Whether this person may direct the agent, and so send what it has drafted. */
  canApprovePlan?: boolean;
  onAnswerQuestions?: AnswerQuestions;
}

type Carrier = Cards & Pick<ChatMessage, 'content'>;

interface CardKind {
  Card: (props: Props) => ReactNode;
  /** About how high it will be, in pixels. */
  height: (message: Carrier) => number;
  /** For the search in the page, while it isn't drawn. */
  words: (message: Carrier) => string[];
}

const CARDS: Record<keyof Cards, CardKind> = {
  ui: {
    Card: ({ message: { ui } }) => ui && <GenerativeUi ui={ui} />,
    height: ({ ui }) => visualOutline(ui).height,
    words: ({ ui }) => visualOutline(ui).words,
  },
  attachments: {
    Card: ({ message: { role, attachments }, content, roomId }) =>
      role === 'user' ? (
        <MessageAttachments roomId={roomId} attachments={attachments} />
      ) : (
        <AgentAttachments roomId={roomId} attachments={attachments} content={content} />
      ),
    height: (message) => unshownFiles(message).reduce((sum, file) => sum + (isMedia(file) ? 200 : 50), 0),
    words: (message) => unshownFiles(message).flatMap((file) => (isMedia(file) ? [] : file.name)),
  },
  docs: {
    Card: ({ message: { docs } }) => docs?.map((doc) => <DocCard key={`${doc.id}:${doc.version}`} doc={doc} />),
    height: ({ docs = [] }) => 370 * docs.length,
    words: ({ docs = [] }) => docs.flatMap(({ title, summary }) => [title, summary ?? '']),
  },
  actionDrafts: {
    Card: ({ message: { actionDrafts = [] }, roomId, canApprovePlan }) => (
      <ActionDraftList roomId={roomId} drafts={actionDrafts} canSend={canApprovePlan !== false} />
    ),
    height: ({ actionDrafts = [] }) => 260 * actionDrafts.length,
    // What stands in its fields isn't found once it is drawn either.
    words: ({ actionDrafts = [] }) => actionDrafts.map(({ title }) => title),
  },
  questions: {
    Card: ClarifyingQuestionsCard,
    // Most are folded to one line, since people have gone on.
    height: () => 44,
    words: ({ questions = [] }) => questions.map(({ question }) => question),
  },
};

/** Whatever a message carries besides its words, below these. */
export const MessageCards = (props: Props): ReactNode =>
  cardKindsOf(props.message).map((kind) => {
    const { Card } = CARDS[kind];
    return <Card key={kind} {...props} />;
  });

export const cardsHeight = (message: Carrier): number =>
  cardKindsOf(message).reduce((sum, kind) => sum + CARDS[kind].height(message), 0);

export const cardWords = (message: Carrier): string[] =>
  cardKindsOf(message).flatMap((kind) => CARDS[kind].words(message));
