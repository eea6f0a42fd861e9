/** Claude Code works unattended as root only where it is told that it runs in a sandbox. */
export const refusesRoot = () => process.getuid?.() === 0 && process.env.IS_SANDBOX !== '1';
