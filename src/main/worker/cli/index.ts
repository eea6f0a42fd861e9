/** The `nuvra` command: the worker by itself, for a server or VM without the app. */
import { parseArgs } from 'node:util';
import { connect } from './connect';
import { NOT_CONNECTED_STATUS, NotConnected } from './credential';
import { installService, showServiceStatus, uninstallService } from './service';
import { start, startDaemon } from './start';
import { lastLogLines } from './worker-log';

const USAGE = `Runs a team's agents on this machine.

  nuvra connect --token TOKEN [--server URL] [--name NAME]   join with a setup token
  nuvra start [--daemon]                                     run the worker, here or in the background
  nuvra service install                                      run it whenever the machine is on
  nuvra service status | logs | uninstall`;

const TEXT = { type: 'string' } as const;
const OPTIONS = {
  token: TEXT,
  server: TEXT,
  name: TEXT,
  daemon: { type: 'boolean' },
  help: { type: 'boolean', short: 'h' },
} as const;

async function run(): Promise<void> {
  const { values, positionals } = parseArgs({ options: OPTIONS, allowPositionals: true });
  const command = values.help ? '' : positionals.join(' ');
  switch (command) {
    case '':
      return console.log(USAGE);
    case 'connect':
      return connect(values);
    case 'start':
      return values.daemon ? startDaemon() : start();
    case 'service install':
      return installService();
    case 'service status':
      return showServiceStatus();
    case 'service logs':
      return console.log(lastLogLines(200) || 'The worker has written no log yet.');
    case 'service uninstall':
      return uninstallService();
    default:
      throw new Error(`There is no such command.\n\n${USAGE}`);
  }
}

run().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = error instanceof NotConnected ? NOT_CONNECTED_STATUS : 1;
});
