/**
 * A whole swarm as a script: each role reads from the prompt's first line who it is, and knows nothing but its prompt and
 * the answers that it gets. So any cycle can be begun again, and a prompt that lacks something makes the script throw.
 */
import type { Script } from './agent-tools';

export const SWARM_GOAL = 'Why is the checkout slow, and what should we change first?\nMeasure before you advise.';
/** Both engineers add their line to the end of this file, so their branches conflict. */
export const SWARM_REPOSITORY = { 'settings.txt': 'timeout=30\n' };

/**
 * The presence of `shell` tells the two apart, which is how the last line of `swarmScript` decides
 * what to send.
 */
export type SwarmStep = { tool: string; args: object } | { shell: string };
/** Yields steps and is given their answers. */
export type Play<Result = void> = Generator<SwarmStep, Result, string>;

/** The agent tool of a worker by its label, where that isn't the swarm's own. */
export type Backends = Record<string, string>;

/**
 * Yields a single step; whatever the driver then passes to `next` becomes the result. It must be
 * run with `yield*`, since a plain call makes a generator and does nothing.
 */
function* call(tool: string, args: object = {}): Play<string> {
  return yield { tool, args };
}

function* shell(command: string): Play<string> {
  return yield { shell: command };
}

/**
 * Answers the first capture group. An empty capture counts as found; a missing one throws with the
 * whole text, so that a failing run shows what the prompt lacked.
 */
function find(text: string, pattern: RegExp): string {
  const found = pattern.exec(text)?.[1];
  if (found === undefined) throw new Error(`The script misses ${pattern} in:\n${text}`);
  return found;
}

/**
 * The pattern needs the `g` flag, or `matchAll` throws. Without a match the list is empty, unlike
 * `find`, which throws.
 */
const findAll = (text: string, pattern: RegExp) => [...text.matchAll(pattern)].map(([, found]) => found!);
/**
 * Takes the text from a heading to the next one, or '' without it. The title need only be the
 * heading's beginning: 'Your task' also finds 'Your task: t5', and the section then starts with ':
 * t5'.
 */
const section = (prompt: string, title: string) => prompt.split(`\n## ${title}`)[1]?.split('\n## ')[0] ?? '';

export function whoIs(prompt: string) {
  const [, label = '', role = '', cycle] = /^"?You are @(\S+), the (\w+) of a swarm\. Cycle (\d+)\./.exec(prompt) ?? [];
  return { label, role, cycle: Number(cycle) };
}

/**
 * Apart from the orchestrator, a role read from a prompt is looked up in `WORKERS`, so the values
 * here must be keys there. They also serve as the kind and role hint of tasks.
 */
const ROLES = {
  scout: 'researcher',
  digger: 'researcher',
  skeptic: 'critic',
  judge: 'ranker',
  writer: 'synthesizer',
  checker: 'verifier',
  left: 'engineer',
  right: 'engineer',
  merger: 'integrator',
};
type Label = keyof typeof ROLES;

/** Tasks of one line run side by side, and wait for those of the line before. */
type Stage = [who: Label, title: string][][];

/**
 * The titles carry data: the researcher cuts the suspect out after 'Measure', and the ranker looks
 * for 'the price' and 'the payment' in the hypotheses made of it. They also go into a pattern
 * unescaped, so they must hold no special signs.
 */
const RESEARCH: Stage = [
  [
    ['scout', 'Measure the price lookup'],
    ['digger', 'Measure the payment call'],
  ],
  [['skeptic', 'Try to refute both']],
  [['judge', 'Rank the causes']],
];
const REPORT: Stage = [[['writer', 'Write the report']], [['checker', 'Verify the report']]];
const MEND: Stage = [[['writer', 'Mend the report']], [['checker', 'Verify the mended report']]];
/**
 * The title must not contain 'Measure ', for that sends the researcher down its other path, to the
 * question in the person's directive.
 */
const MORE: Stage = [[['scout', 'Look into what the person asked']]];
/**
 * The engineers take the word after 'Set' as the line to add, and the verifier looks for the same
 * two lines, so these must change together.
 */
const BUILD: Stage = [
  [
    ['left', 'Set cache=on'],
    ['right', 'Set retries=3'],
  ],
  [['merger', 'Merge both changes']],
  [['writer', 'Add what was built']],
  [['checker', 'Verify the build']],
];

/** Gives out what is missing of a stage, and answers whether all of it is done. */
function* runStage(stage: Stage, tasks: string, backends: Backends): Play<boolean> {
  // Finds a task by its title in the listing: 't3 [done] Rank the causes (' gives the id t3 and
  // the status done.
  const known = (title: string) => new RegExp(`(t\\d+) \\[(\\w+)\\] ${title} \\(`).exec(tasks);
  // Once all tasks of the stage exist, nothing more is given out and no worker is changed; the
  // answer then depends on their states alone.
  if (stage.flat().every(([, title]) => known(title)))
    return stage.flat().every(([, title]) => known(title)![2] === 'done');

  const team = findAll(yield* call('team_list'), /@([\w-]+) \((?!orchestrator)/g);
  const needed = stage.flat().map(([label]) => label);
  for (const label of team) {
    // When the report begins, digger, skeptic and judge go, while scout is kept for a later
    // question until the build. For that question itself nobody is retired.
    const staysOn = needed.includes(label as Label) || (label === 'scout' && stage !== BUILD) || stage === MORE;
    if (!staysOn) yield* call('retire_worker', { label });
  }
  for (const label of needed.filter((each) => !team.includes(each))) {
    const brief = `Be the ${ROLES[label]} of the checkout question, and keep it short.`;
    yield* call('spawn_worker', {
      role: ROLES[label],
      label,
      brief,
      ...(backends[label] && { backend: backends[label] }),
    });
  }
  // Holds the ids of the line before. If the two measurements become t1 and t2, the critic's task
  // waits for both, and the ranker's for the critic's alone.
  let blockedBy: string[] = [];
  for (const line of stage) {
    const ids: string[] = [];
    for (const [label, title] of line) {
      const task = {
        title,
        spec: `${title}. Give your sources.`,
        kind: ROLES[label],
        roleHint: ROLES[label],
        blockedBy,
      };
      // A task that exists already lends its id, so a cycle begun again creates just the missing
      // ones and still links them rightly.
      ids.push(known(title)?.[1] ?? find(yield* call('create_task', task), /Created (t\d+)/));
    }
    blockedBy = ids;
  }
  // Tasks given out a moment ago can't be done yet, so the caller ends its cycle here and looks
  // again in the next.
  return false;
}

/**
 * Remembers nothing between cycles: each one walks the stages from the start, passes those that
 * are done and stops at the first that isn't.
 */
function* orchestrator(prompt: string, backends: Backends): Play {
  const orders = section(prompt, 'Orders from people');
  // Takes the first quoted line below each directive's heading; further lines of the same quote
  // are left out.
  const directives = findAll(orders, /directive in #plan by .*\n> (.*)/g);
  yield* call('update_ledger', {
    planMd: [
      '1. Measure\n2. Criticise and rank\n3. Report and verify',
      ...directives.map((each) => `Asked for: ${each}`),
    ].join('\n\n'),
    factsMd: '- The checkout takes 2.4 s.',
    guessesMd: '- One remote call takes most of it.',
    openQuestionsMd: '- Which call?',
    progress: {
      isProgressBeingMade: true,
      isInLoop: false,
      isRequestSatisfied: false,
      nextFocus: 'The next stage.',
      reason: 'Tasks are getting done.',
    },
  });
  if (section(prompt, 'Why you were woken').includes('just started')) {
    yield* call('board_post', {
      channel: 'plan',
      kind: 'proposal',
      bodyMd: 'We **measure** both suspects, then rank them.',
    });
  }
  // Read once, so all stages of this cycle are judged by the same listing.
  const tasks = yield* call('task_list');
  if (!(yield* runStage(RESEARCH, tasks, backends))) return;
  // Later cycles pass here too, and the mark in the prompt keeps them from settling the hypotheses
  // again.
  if (!section(prompt, 'Leading hypotheses').includes('[promoted]')) {
    // Relies on the order of the listing: the first is promoted and the second rejected.
    const [best, worst] = findAll(yield* call('hypothesis_list'), /(h\d+) \[/g);
    yield* call('set_hypothesis_status', { hypothesisId: worst, status: 'rejected', reasonMd: 'It lost its match.' });
    yield* call('set_hypothesis_status', { hypothesisId: best, status: 'promoted', reasonMd: 'It won, and it held.' });
  }
  if (!(yield* runStage(REPORT, tasks, backends))) return;
  // The first report lacks its sources on purpose: the verifier refuses it, and the writer adds
  // them once the decisions say 'no sources'. That is what sets off the mending stage.
  const hasFailed = (yield* call('board_read', { channel: 'decisions' })).includes('Verification failed');
  if (hasFailed && !(yield* runStage(MEND, tasks, backends))) return;
  if (orders.includes('declined the build') && !(yield* runStage(MORE, tasks, backends))) return;

  const place = section(prompt, 'Where things stand');
  // With a repository, the research phase ends in a request, and the cycle stops there. Without
  // one the work is declared done at once, and the `||` keeps the build from being given out.
  if (place.includes('Phase: research') && !place.includes('no repository')) {
    yield* call('request_phase_change', { summaryMd: 'Turn the **price cache** on, and retry payments three times.' });
  } else if (place.includes('no repository') || (yield* runStage(BUILD, tasks, backends))) {
    yield* call('declare_done', { summaryMd: 'The price lookup makes the checkout slow; a cache mends it.' });
  }
}

const taskTitle = (prompt: string) => find(section(prompt, 'Your task'), /<material>\n(.*)/);

/** Each answers its task's result. */
const WORKERS: Record<string, (prompt: string) => Play<string>> = {
  *researcher(prompt) {
    const suspect = /Measure (.*)/.exec(taskTitle(prompt))?.[1];
    const bodyMd = suspect
      ? `In 20 runs ${suspect} took most of the time.`
      : `On “${find(prompt, /more research\.\n> \n> (.*)/)}”: no risk found.`;
    yield* call('board_post', { channel: 'findings', kind: 'finding', bodyMd, refs: ['settings.txt:1'] });
    if (!suspect) return bodyMd;
    yield* call('artifact_put', { name: `data/${suspect}.csv`, kind: 'data', content: 'run,ms\n1,2400\n' });
    const hypothesis = {
      title: `The cause is ${suspect}`,
      claimMd: `Without ${suspect} it takes under 1 s.`,
      evidenceMd: bodyMd,
    };
    // The critic finds its hypotheses by the words 'See h1' in this result, so the wording must
    // stay.
    return `See ${find(yield* call('hypothesis_propose', hypothesis), /Proposed (h\d+)/)}. Fairly sure.`;
  },
  *critic(prompt) {
    for (const hypothesisId of findAll(section(prompt, 'Results of the tasks'), /See (h\d+)/g)) {
      // The verdict hangs on the word 'price' in the hypothesis: that one gets support and 8, the
      // other is refuted with 2.
      const holds = (yield* call('hypothesis_list', { id: hypothesisId })).includes('price');
      const verdict = holds ? { verdict: 'support', score: 8 } : { verdict: 'refute', score: 2 };
      yield* call('hypothesis_critique', { hypothesisId, ...verdict, bodyMd: 'I measured it again.' });
    }
    return 'One holds, one doesn’t.';
  },
  *ranker() {
    const listed = yield* call('hypothesis_list');
    const [winnerId, loserId] = ['price', 'payment'].map((word) =>
      find(listed, new RegExp(`(h\\d+) \\[\\w+\\] The cause is the ${word}`)),
    );
    yield* call('record_match', { winnerId, loserId, reasonMd: 'Only the first survived its critique.' });
    return `${winnerId} leads.`;
  },
  *synthesizer(prompt) {
    const parts = [
      '# Why the checkout is slow\n\nThe price lookup takes most of the time. Cache it.',
      (yield* call('board_read', { channel: 'decisions' })).includes('no sources') &&
        '## Sources\n\n- `settings.txt:1`',
      prompt.includes('Phase: the build') &&
        `## What was built\n\n${find(section(prompt, 'Branches'), /The pull request: (\S+)/)}`,
    ];
    yield* call('artifact_put', { name: 'report.md', kind: 'report', content: parts.filter(Boolean).join('\n\n') });
    return 'The report is stored.';
  },
  *verifier(prompt) {
    const hasSources = (yield* call('artifact_get', { name: 'report.md' })).includes('## Sources');
    // False outside the build phase, where no file is looked at. The next line compares with
    // `false` itself, so that an empty file in the build still counts as a missing change.
    const built = prompt.includes('Phase: the build') && (yield* shell('cat settings.txt'));
    const isBuilt = built === false || (built.includes('cache=on') && built.includes('retries=3'));
    const reasonMd = !hasSources
      ? 'The report has no sources.'
      : isBuilt
        ? 'I opened every source.'
        : 'A change is missing.';
    yield* call('verify_result', { passed: hasSources && isBuilt, reasonMd });
    return reasonMd;
  },
  *engineer(prompt) {
    const line = find(taskTitle(prompt), /Set (\S+)/);
    // The `grep` keeps a repeated cycle from adding the line twice.
    yield* shell(`grep -q ${line} settings.txt || echo ${line} >> settings.txt`);
    return `Added ${line}.`;
  },
  *integrator(prompt) {
    yield* shell('git fetch -q origin');
    for (const branch of findAll(section(prompt, 'Branches'), /- (\S+) is the branch of @\S+ \(pushed/g)) {
      // The semicolon lets the status be shown even when the merge fails; 'UU' there marks a file
      // that both sides changed.
      const state = yield* shell(`git merge --no-edit origin/${branch} 2>&1; git status --short`);
      if (state.includes('UU settings.txt')) {
        // Drops the conflict markers and so keeps the lines of both sides. It goes through a
        // second file, since the shell would empty `settings.txt` before `grep` could read it;
        // inside `.git` that file stays out of the commit.
        yield* shell(
          `grep -v '^[<=>]' settings.txt > .git/merged && cp .git/merged settings.txt && git commit -qam 'Keep both settings'`,
        );
      }
    }
    return 'Turns the cache on and retries payments. Both settings were kept where they conflicted.';
  },
};

/**
 * A worker's steps all come before its `task_complete`, as they run while the result is being
 * worked out. Without a task it merely writes its notes.
 */
export function* playCycle(prompt: string, backends: Backends = {}): Play {
  const { role, cycle } = whoIs(prompt);
  const taskId = /\n## Your task: (t\d+)/.exec(prompt)?.[1];
  if (role === 'orchestrator') yield* orchestrator(prompt, backends);
  else if (taskId) yield* call('task_complete', { taskId, resultMd: yield* WORKERS[role]!(prompt) });
  yield* call('notes_write', { notesMd: `Cycle ${cycle} went as planned.` });
}

/** The same for the scripted model, which is asked anew after each step. */
export const swarmScript =
  (backends: Backends): Script =>
  ({ prompt, results }) => {
    const play = playCycle(prompt, backends);
    // Plays the cycle anew and feeds it the answers so far: after two results it stands at the
    // third step. The first `next` runs up to the first step, and its argument is lost. This holds
    // only while the same prompt and answers lead to the same steps.
    let next = play.next('');
    for (const { text } of results) next = play.next(text);
    if (next.done) return 'Done.';
    return 'shell' in next.value ? next.value : { mcp: 'plove_swarm', ...next.value };
  };
