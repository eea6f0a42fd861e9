/** The centred column of a conversation: transcript, composer and their placeholders line up by it. */
export const ROOM_CHAT_COLUMN_CLASS = 'mx-auto w-full max-w-[56rem] px-3 sm:px-5';

/** The same within a box that leaves room for a scrollbar on both sides, so that it lines up with what stands outside. */
export const SCROLLED_CHAT_COLUMN_CLASS =
  'mx-auto w-full max-w-[calc(56rem-2*var(--scrollbar,0px))] px-[calc(0.75rem-var(--scrollbar,0px))] sm:px-[calc(1.25rem-var(--scrollbar,0px))]';
