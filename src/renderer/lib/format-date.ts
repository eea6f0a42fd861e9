/** Making a formatter costs more than drawing a row, so each is made once, when it is first used. */
export function formatter(options: Intl.DateTimeFormatOptions): (time: number) => string {
  let made: Intl.DateTimeFormat | undefined;
  return (time) => {
    if (Number.isNaN(new Date(time).getTime())) return '';
    made ??= new Intl.DateTimeFormat(undefined, options);
    return made.format(time);
  };
}

/** "Mar 4"; "" for a time that is none. */
export const formatDate = formatter({ month: 'short', day: 'numeric' });

/** "Mar 4, 9:05 AM"; "" for a time that is none. */
export const formatDateAndTime = formatter({ month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' });
