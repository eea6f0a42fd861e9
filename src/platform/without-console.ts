/** A command line for Windows, whose consoles open a window for each program that was made for one, as Node is. */
export const withoutConsole = (command: string[]): string[] => ['conhost.exe', '--headless', ...command];
