/** The centred column of a conversation: transcript, composer and their placeholders line up by it. */
export const ROOM_CHAT_COLUMN_CLASS = 'mx-auto w-full max-w-[56rem] px-3 sm:px-5';
