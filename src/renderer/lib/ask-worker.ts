type Answer = { answer: unknown } | { error: string };

interface Asked<Question, Reply> {
  question: Question;
  resolve: (reply: Reply) => void;
  reject: (error: Error) => void;
}

/** A worker takes as much memory as a small page, and the next one is there at once. */
const IDLE_MS = 3000;

/**
 * Heavy work beside the page: a worker that starts with the first question, answers one after the other and ends soon
 * after the last. Its script answers through `answerQuestions`. Some texts are written to keep a parser busy for hours:
 * what isn't answered within `longestMs` fails.
 */
export function workerQuestions<Question, Reply>(
  start: () => Worker,
  longestMs: number,
): (question: Question) => Promise<Reply> {
  /** The first one is being answered. */
  const waiting: Asked<Question, Reply>[] = [];
  let worker: Worker | undefined;
  let timer: ReturnType<typeof setTimeout>;

  const askNext = () => {
    const [next] = waiting;
    clearTimeout(timer);
    if (!next) {
      timer = setTimeout(end, IDLE_MS);
      return;
    }
    try {
      worker ??= open();
      worker.postMessage(next.question);
      timer = setTimeout(giveUp, longestMs);
    } catch {
      giveUp();
    }
  };
  const settle = (answer: Answer) => {
    const asked = waiting.shift();
    if ('error' in answer) asked?.reject(new Error(answer.error));
    else asked?.resolve(answer.answer as Reply);
    askNext();
  };
  const end = () => {
    worker?.terminate();
    worker = undefined;
  };
  /** It takes too long, ran out of memory, or didn't start: the next question starts another worker. */
  const giveUp = () => {
    end();
    settle({ error: 'This file could not be read' });
  };
  const open = () => {
    const opened = start();
    opened.onmessage = ({ data }: MessageEvent<Answer>) => settle(data);
    opened.onerror = giveUp;
    return opened;
  };

  return (question) =>
    new Promise((resolve, reject) => {
      waiting.push({ question, resolve, reject });
      if (waiting.length === 1) askNext();
    });
}

/** The other side, inside the worker. */
export function answerQuestions<Question>(answer: (question: Question) => unknown): void {
  self.onmessage = ({ data }: MessageEvent<Question>) => {
    try {
      self.postMessage({ answer: answer(data) });
    } catch (error) {
      self.postMessage({ error: error instanceof Error ? error.message : '' });
    }
  };
}
