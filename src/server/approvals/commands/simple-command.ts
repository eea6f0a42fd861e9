/** One program with its arguments. Words and redirections that belong to no program stand as one without a name. */
export interface SimpleCommand {
  /** The first word as it is written, and as the tables know it. */
  path: string;
  program: string;
  args: string[];
  /** The ones of `args` of which the shell may make options: a pattern can find a file called "--output=a". */
  unsettled: string[];
  cwd: string;
  /** What it reads from a heredoc, a pipe or a file. */
  stdin?: string;
  /** The files of its redirections. */
  reads: string[];
  writes: string[];
  /** A script of another interpreter than the shell; its string literals are the `args`. */
  code?: string;
}
