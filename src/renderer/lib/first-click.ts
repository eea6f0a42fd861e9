/**
 * For buttons that allow or send something. They come and go, so the second half of a double click may fall on another one,
 * which nobody has read yet.
 */
export const onFirstClick =
  (act: () => void) =>
  ({ detail: clicks }: { detail: number }): void => {
    if (clicks < 2) act();
  };
