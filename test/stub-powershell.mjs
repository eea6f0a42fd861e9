// Plays PowerShell where there is none: runs lines of `& 'program' 'word'`, `if (…) { … }`, `echo` and `exit`, with its
// rules of quoting. Whatever else a line holds is a syntax error, as most of another shell's lines are there.
import { spawnSync } from 'node:child_process';

const QUOTED = /^['‘’‚‛]((?:[^'‘’‚‛]|['‘’‚‛]{2})*)['‘’‚‛]$/;
const TOKEN = /\s*(['‘’‚‛](?:[^'‘’‚‛]|['‘’‚‛]{2})*['‘’‚‛]|\$env:\w+|\$LASTEXITCODE|\$\?|-?\w+|[&;(){}])/y;

const [option, text] = process.argv.slice(-2);
const line = option === '-EncodedCommand' ? Buffer.from(text, 'base64').toString('utf16le') : text;

function syntaxError(token) {
  console.error(`ParserError: Unexpected token '${token ?? ''}'.`);
  process.exit(1);
}

const tokens = [];
while (TOKEN.lastIndex < line.trimEnd().length) {
  const at = TOKEN.lastIndex;
  const [, token] = TOKEN.exec(line) ?? syntaxError(line.slice(at));
  tokens.push(token);
}

const take = (wanted) => (tokens[0] === wanted ? tokens.shift() : syntaxError(tokens[0]));
const takeWord = () => (QUOTED.exec(tokens[0]) ? tokens.shift() : syntaxError(tokens[0]));
const wordOf = (token) => QUOTED.exec(token)[1].replace(/(['‘’‚‛])['‘’‚‛]/g, '$1');

/** Reads a statement whole before any of the line runs, and answers what it does. */
function statement() {
  const first = tokens.shift();
  if (first === '&') {
    const words = [takeWord()];
    while (QUOTED.test(tokens[0] ?? '')) words.push(takeWord());
    const [program, ...args] = words.map(wordOf);
    return (state) => {
      state.exitCode = spawnSync(program, args, { stdio: 'inherit' }).status;
      state.isWell = state.exitCode === 0;
    };
  }
  if (first === 'echo') {
    const word = wordOf(takeWord());
    return () => console.log(word);
  }
  if (first === 'exit') {
    const code = /^\d+$/.test(tokens[0] ?? '') ? Number(tokens.shift()) : 0;
    return () => process.exit(code);
  }
  if (first !== 'if') syntaxError(first);
  take('(');
  const holds = condition();
  take(')');
  take('{');
  const block = statements('}');
  take('}');
  return (state) => {
    const isTrue = holds(state);
    state.isWell = true;
    if (isTrue) for (const run of block) run(state);
  };
}

function condition() {
  if (tokens[0] === '$LASTEXITCODE') {
    tokens.shift();
    take('-eq');
    const code = Number(tokens.shift());
    return ({ exitCode }) => exitCode === code;
  }
  take('-not');
  const value = tokens.shift();
  return ({ isWell }) => !(value === '$?' ? isWell : process.env[value.slice('$env:'.length)]);
}

function statements(end) {
  const found = [];
  while (tokens.length > 0 && tokens[0] !== end) {
    found.push(statement());
    if (tokens[0] === ';') tokens.shift();
    else if (tokens[0] !== end) syntaxError(tokens[0]);
  }
  return found;
}

const state = { isWell: true, exitCode: null };
for (const run of statements(undefined)) run(state);
