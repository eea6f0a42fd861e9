type Answer = { id: number; answer: unknown } | { id: number; error: string };

/**
 * Heavy work beside the page: a worker that starts with the first question and stays for the next ones. Its script
 * answers through `answerQuestions`.
 */
export function workerQuestions<Question, Reply>(start: () => Worker): (question: Question) => Promise<Reply> {
  const waiting = new Map<number, { resolve: (answer: Reply) => void; reject: (error: Error) => void }>();
  let worker: Worker | undefined;
  let asked = 0;

  const open = () => {
    const opened = start();
    opened.onmessage = ({ data }: MessageEvent<Answer>) => {
      const asker = waiting.get(data.id);
      waiting.delete(data.id);
      if ('error' in data) asker?.reject(new Error(data.error));
      else asker?.resolve(data.answer as Reply);
    };
    // Its script didn't load, or it ran out of memory: the next question starts another one.
    opened.onerror = () => {
      opened.terminate();
      worker = undefined;
      for (const { reject } of waiting.values()) reject(new Error('This file could not be read'));
      waiting.clear();
    };
    return opened;
  };

  return (question) =>
    new Promise((resolve, reject) => {
      worker ??= open();
      const id = ++asked;
      waiting.set(id, { resolve, reject });
      worker.postMessage({ id, question });
    });
}

/** The other side, inside the worker. */
export function answerQuestions<Question>(answer: (question: Question) => unknown): void {
  self.onmessage = async ({ data: { id, question } }: MessageEvent<{ id: number; question: Question }>) => {
    try {
      self.postMessage({ id, answer: await answer(question) });
    } catch (error) {
      self.postMessage({ id, error: error instanceof Error ? error.message : '' });
    }
  };
}
