/** Stands in a word for whatever is known only when the command runs. */
export const RUNTIME = '\uE000';

/** A set from names with blanks between them, so that the tables stay readable. */
export const names = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/).filter(Boolean));

/** A table whose rows name several programs, by each program's name. */
export const byProgram = <T>(table: [programs: string, entry: T][]): ReadonlyMap<string, T> =>
  new Map(table.flatMap(([programs, entry]) => [...names(programs)].map((name) => [name, entry] as const)));

export interface Options {
  operands: string[];
  /** Whether one of these options is given, alone or joined with others. */
  has(list: string): boolean;
  /** The values given to these options. */
  values(list: string): string[];
}

/**
 * Reads a program's arguments. `valued` names the options that take a value. With `untilOperand` the options end at the
 * first operand, as for programs that start another one.
 */
export function parseOptions(args: string[], valued = '', { untilOperand = false } = {}): Options {
  const takesValue = names(valued);
  const given: { name: string; value?: string }[] = [];
  const operands: string[] = [];
  let index = 0;
  while (index < args.length) {
    const arg = args[index]!;
    const isOperand = !arg.startsWith('-') || arg === '-';
    if (isOperand && untilOperand) break;
    index += 1;
    if (arg === '--') break;
    if (isOperand) operands.push(arg);
    else if (arg.startsWith('--') || takesValue.has(arg)) {
      const equals = arg.indexOf('=');
      if (equals > 0) given.push({ name: arg.slice(0, equals), value: arg.slice(equals + 1) });
      else given.push({ name: arg, value: takesValue.has(arg) ? args[index++] : undefined });
    } else {
      for (let at = 1; at < arg.length; at++) {
        const name = `-${arg[at]}`;
        given.push({ name, value: takesValue.has(name) ? arg.slice(at + 1) || args[index++] : undefined });
        if (takesValue.has(name)) break;
      }
    }
  }
  const named = (list: string) => {
    const wanted = names(list);
    return given.filter(({ name }) => wanted.has(name));
  };
  return {
    operands: operands.concat(args.slice(index)),
    has: (list) => named(list).length > 0,
    values: (list) => named(list).flatMap(({ value }) => value ?? []),
  };
}

/** What a program is called in the tables: without its folder, its version and the endings of Windows and Java. */
export function programName(word: string): string {
  const name = word.slice(Math.max(word.lastIndexOf('/'), word.lastIndexOf('\\')) + 1).toLowerCase();
  return name
    .replace(/\.(exe|cmd|bat|jar)$/, '')
    .replace(/(?<=.)@[\w.^~-]{1,40}$/, '')
    .replace(/^(python|pip|ruby|perl|php)[\d.]+$/, '$1');
}
