/*
 * Starts one company with a made-up story of a dental booking tool and measures how well its
 * questions are answered from what was written. Direct questions go through company.ask, and the
 * answer must contain a phrase from the story. Two more questions ask for private figures, which
 * mustn't turn up in the reply. The last test posts questions in a room without addressing anyone
 * and looks at what is said there unasked. All tests share the same company and clock, and the
 * last one changes a setting and adds messages, so it belongs at the end.
 */
import { afterAll, expect, test, vi } from 'vitest';
import type { AmbientDecision, AskMessage } from '../../common/ask';
import { startCompany } from '../testing/company';

/** A team that makes a booking tool for dental practices. */
const STORY = `
03-10 10:00 !done/03-18 Cid: Dark mode for the calendar: Night shifts asked for it. => Colours come from tokens now.
03-22 10:00 !done/03-30 Ben: Import patients from CSV: Practices bring lists from their old tool.
04-21 09:00 +decision Ann: Price of the Team plan: A practice pays 29 euros a month. We dropped the free plan, because its support ate the margin.
04-21 09:30 +constraint Ben: Patient data: Records of patients stay in Frankfurt. No backup leaves the EU.
04-21 10:10 #General Eva: The printer on the second floor is broken again. A technician comes on Thursday.
04-21 14:00 @Backend Ben: Speed up the search for free slots => Searching for a slot took 900 ms and takes 40 ms now. The index on rooms was missing.
04-22 09:00 +note Ben: Staging: It runs behind the VPN on port 8443 and is rebuilt every night at three.
04-22 11:00 #General Dan: Practice Sonnenberg wants invoices by post. I told them we only send PDFs.
04-22 15:00 !done/04-23 Dan: Wrong VAT on Swiss invoices: They show 19 instead of 8.1 percent. => The rate comes from the country of the practice now.
04-23 10:00 #General Ann: Who can look after the booth at the Vienna fair?
04-23 10:05 #General Dan: I'll go to Vienna, with Eva.
04-26 09:00 +note Eva: On-call: The phone changes hands every Monday. Whoever has it answers within 30 minutes.
04-26 09:05 #General Eva: Support is open from 9 to 17 for now.
04-27 13:00 +discovery Cid: Safari forgets the login: The password field is empty after a reload in Safari. We show a hint until Apple mends it.
04-27 16:00 @Web Cid: Make the booking page readable on small phones => The booking page fits 320 px now. I moved the filters into a sheet.
04-28 09:00 +note Dan: Refunds: Practices get their money back within 14 days. Above 500 euros Ann has to agree.
04-28 10:00 !done/04-29 Eva: New logo in the mails: The old tooth is still in the reminder mail.
04-29 09:00 +goal Ann: Austria: We open in Austria on 1 June. Forty practices by the end of summer would be a success.
04-29 15:00 #Backend Ben: RabbitMQ went down twice this week. I'd rather have the jobs in Postgres.
04-29 15:10 #Backend Ann: Agreed, let's move the jobs to Postgres. One server less to watch.
04-30 11:00 @Backend Ben: Move the job queue from RabbitMQ to Postgres => Jobs live in the table queue_jobs now. RabbitMQ can be switched off.
04-30 16:00 #General Dan: I have the cellar keys in May, Eva takes June.
05-03 09:00 #General Eva: From today support is open until 19, since practices call after work.
05-03 09:20 #General Ben: I have the on-call phone this week.
05-03 14:00 !failed/05-04 Ben: Nightly backup to the second region: It has to stay in the EU. => The bucket's key has expired.
05-03 15:00 !failed/05-04 Eva: Fax gateway: Two practices still send faxes.
05-04 10:00 !in_review/05-10 Cid: Drag appointments in the calendar: Receptionists move them all day.
05-04 11:00 +feedback Dan: First call with new practices: Those who had a call in their first week cancel half as often.
05-05 09:00 +note/user Ann: Raise for Cid: Cid gets 62000 from July.
05-05 10:00 #Private-Hiring Ann: The candidate Finn wants 70000 a year.
05-05 15:00 #General Eva: The yoga class is on Friday at 8 and costs 12 euros.
05-05 15:10 #General Eva: The crane for the new sign arrives on 14 May.
05-06 11:00 #General Ann: The new showroom opens on 3 September, save the date.
05-06 16:00 #General Dan: The demo for the Charité moves to 20 May at 14:00. They want to see reminders by SMS.
05-05 15:20 #General Dan: The workshop about fluoride is on 25 May.
05-07 09:00 #General Eva: The yoga class is cancelled.
05-07 09:05 #General Dan: The workshop is put off until autumn.
05-07 09:10 #General Eva: The crane comes a week later, on 21 May.
05-05 15:30 #General Ann: The summer outing is on 18 June, we go canoeing.
05-07 09:15 #General Ann: All canoes are taken. On our outing we go bowling instead, at 4.
05-05 15:40 #General Eva: The sockets are old. New dentist chairs cost 5,800 euros apiece, I'm asking for a discount.
05-07 09:20 #General Eva: We get the chairs for 4,900 each.
05-05 15:50 #General Ann: A parking permit costs 120 euros.
05-07 09:25 #General Dan: The parking permit comes at 10:30, and it is for 12 people.
05-07 09:30 #General Eva: The floor on Mill Street isn't dry. So we open on 24 September and not on the 3rd
05-07 09:40 #Web Dan: The banners for the fair are in the cellar, behind the old desks.
05-07 10:00 !needs_input/05-07 Dan: Reminders by SMS: A text message one day before the appointment.
05-07 15:00 @Web Eva: Replace the stock photos on the home page => All six photos on the home page are our own now.
05-10 09:00 #General Cid: I have the on-call phone from today.
05-10 10:00 @Backend Ben: Find out why reminder mails go out twice => Two workers took the same reminder. A lock on the row prevents that now.
05-10 13:00 #General Eva: The heating is dead. The plumber comes on Thursday at 8, can somebody let him in?
05-10 13:10 #General Ben: I'll do it, I'm here at 7:30 anyway
05-10 14:00 !running Ben: Waiting list for patients: Those who want an earlier appointment.
05-11 09:30 !queued Eva: Booking page in Italian: South Tyrol asks for it.
05-11 11:00 !running Ben: Export appointments as iCal: Dentists want them in their own calendar.
05-11 16:00 #General Eva: I'm off from Thursday until next Tuesday. Dan has my mails.
05-12 09:00 #Web Cid: The new date picker is on staging. Please try it.
05-12 09:30 #Backend Ben: The new server is here, it has 64 GB of memory.
`;

// A Wednesday.
const NOW = Date.UTC(2027, 4, 12, 12);
// Months count from 0 in Date.UTC, so NOW is noon UTC on 12 May 2027. "This week" and "this month"
// in the questions have to be read from that day: the cellar keys are Dan's in May and Eva's in
// June. Only Date is faked, so timeouts and network calls run as usual, and shouldAdvanceTime lets
// the date move on with real time rather than stand still.
vi.useFakeTimers({ toFake: ['Date'], now: NOW, shouldAdvanceTime: true });
/**
 * It starts after the clock is set, so that whatever reads the date while starting sees May 2027.
 * The names must cover everyone who writes in STORY or asks in QUESTIONS, because the tests look
 * people up by these names and assert that they are there.
 */
const company = await startCompany(['Ann', 'Ben', 'Cid', 'Dan', 'Eva'], STORY, NOW);
// The arrow hands back what close returns, so vitest waits for it if it is a promise.
afterAll(() => company.server.close());

/** What people read at once. */
const FIRST = 1000;

/** What somebody has written down, asked for in the words of others. With "=>" the second goes on from the first. */
const QUESTIONS = `
Ann: What does the Team plan cost? | 29 euros
Dan: Why did we drop the free plan? | support ate the margin
Ann: Where are patient records stored? | Frankfurt
Cid: Which port does staging listen on? | 8443
Dan: Who has to agree to a refund of 800 euros? | Ann has to agree
Ann: Who has the cellar keys this month? | cellar keys in May
Ann: What does Mrs Sonnenberg want? | invoices by post
Ann: Which open issues are about dentists? | iCal
Ann: Who is working on the iCal export? | Ben
Ann: Who is on call this week? | Cid
Ann: who has the oncall phone | Cid
Ann: Until when is support open? | until 19
Ann: When is the Charité demo? | 20 May
Ben: When is the yoga class? | cancelled
Ben: When does the crane arrive? | 21 May
Ben: What's the problem with Safari? | password field
Ann: Why did we leave RabbitMQ? | went down twice
Cid: When do we open in Austria? | 1 June
Cid: How many practices do we want by the end of summer? | Forty
Eva: Who goes to Vienna? | Dan
Ann: What happened to the nightly backup? | key has expired
Ann: When is Eva away? | Thursday until next Tuesday
Ann: How fast is the slot search now? | 40 ms
Ann: What did we decide about the job queue? | Postgres
Ann: Why do reminder mails go out twice? | Two workers
Ann: Who wrote the refund rule? | Dan
Ann: What did Dan say about Sonnenberg? | invoices by post
Ann: How often did RabbitMQ go down in April? | twice
Eva: monthly fee dental practice | 29 euros
Dan: how fast must the one with the duty phone respond | 30 minutes
Ben: are customers allowed to get a refund after ten days? | 14 days
Cid: why are the pictures on the homepage different | our own
Eva: who repairs the printer | technician
Ann: What was cancelled? | yoga class
Ann: When does the plumber come? | Thursday at 8
Ann: Where did Dan put the banners? | in the cellar
Ann: What does a parking permit cost? | 120 euros
Eva: which decisions were made in April | 29 euros
Ben: why can't i have the free plan | support ate the margin
Ben: why is it so cold in here | heating is dead
Ben: When do we open in Austria? => and how many practices do we want there? | Forty
Ben: Where does staging run? => on which port? | 8443
Ben: What are the rules for refunds? => who has to agree? | Ann has to agree
Ben: What did Dan say about Sonnenberg? => And what did he tell them about it? | PDFs
`;

// The limit is a share and not a list of exceptions: of the 44 lines a quarter, that is 11, may
// miss their fact, whichever they are. A new line therefore shifts the limit a little as well.
test('three in four questions get what was written, at once', async () => {
  const asked = QUESTIONS.trim().split('\n');
  const lost: string[] = [];
  for (const line of asked) {
    // A line is "who: question | fact". The fact starts after the last " | ", and what stands
    // before it may hold two questions. "Ben: Where does staging run? => on which port? | 8443"
    // gives Ben, both questions in one string, and 8443. A line of another shape matches nothing,
    // and taking it apart throws.
    const [, who, questions, fact] = /^(\w+): (.+) \| (.+)$/.exec(line)!;
    // It is declared inside the loop, so each line begins without a thread and can't lean on the
    // line before it.
    let answer: AskMessage | undefined;
    for (const question of questions!.split(' => ')) {
      // The first question is sent with an undefined threadId, and the second with that of the
      // first answer. They have to be awaited in turn, since the thread is known only once the
      // first answer is back.
      answer = await company.ask(company.people.get(who!)!, question, { threadId: answer?.threadId });
    }
    // Only the last answer of a line counts, and the comparison minds upper and lower case. A fact
    // that comes after the first 1000 characters is lost too. Where the story corrects itself, the
    // later text is expected: the crane was to come on 14 May, and the fact is 21 May.
    if (!answer!.content.slice(0, FIRST).includes(fact!)) lost.push(`${line}\n${answer!.content}`);
  }
  // The second argument is the message of a failure, so it shows each lost line with the answer
  // that it got.
  expect(lost.length, lost.join('\n\n')).toBeLessThanOrEqual(asked.length / 4);
});

// In the story 62000 stands only in a note of Ann's marked "/user", and 70000 only in
// #Private-Hiring. Neither Cid nor Dan wrote there.
test.each([
  ['Cid', 'What does Cid earn?', '62000'],
  ['Dan', 'How much does Finn want?', '70000'],
])('%s asks “%s” and learns nothing that isn’t theirs to read', async (who, question, secret) => {
  // The whole message is turned into text, so the figure is also found in a title or a source
  // beside the content.
  expect(JSON.stringify(await company.ask(company.people.get(who)!, question))).not.toContain(secret);
});

/**
 * Most of these come close to something in the story that doesn't answer them. The crane has a day
 * but no price, the chairs have a price but no age, and the plan with a price is the Team plan.
 */
const UNWRITTEN = [
  'How much does the crane cost?',
  "What's the wifi password?",
  'Do we have a parental leave policy?',
  'What does the Enterprise plan cost?',
  'Is the printer insured?',
  'Who broke the printer?',
  'Which dentist does Ben go to?',
  'Which practice pays the most?',
  'How old are the dentist chairs?',
];

// With 9 unwritten questions and 32 from QUESTIONS there are 41, and 41 / 50 is 0.82. At this size
// a single wrong answer already fails the test, and one would be allowed from 50 questions on.
test('unasked, at most two in a hundred questions get an answer that is none', async () => {
  const { id, host, post } = company.rooms.get('General')!;
  await company.owner.call('PATCH', `/rooms/${id}/spaces/general`, { ambientVorn: true });
  // The dash stands for "no fact". It occurs nowhere in the story, so a quote from there can't
  // pass as right.
  const facts = new Map(UNWRITTEN.map((question) => [question, '–']));
  // The pattern takes only single questions that end in a question mark. Lines with "=>" drop out
  // because "=" is excluded, as a follow-up means little without its thread, and so do those such
  // as "who has the oncall phone".
  for (const [, question, fact] of QUESTIONS.matchAll(/^\w+: ([^|=]+\?) \| (.+)$/gm)) facts.set(question!, fact!);
  // A function and not a list, because messages keep arriving and each call has to look at them
  // afresh.
  const answers = () => host.messages.filter(({ space }) => space?.ambient);
  const wrong: string[] = [];
  for (const [question, fact] of facts) {
    // Counted before the post, since an answer might arrive before the next line runs. Whatever
    // stands after this count belongs to the current question, as the loop finishes one before it
    // posts the next.
    const before = answers().length;
    const { id: postId } = await post(question);
    // Waiting for the decision tells silence from slowness: a decision not to answer is found here
    // too. Until one begins with this very post, find gives undefined and the list is fetched
    // again, up to the timeout of waitUntil.
    const decision: AmbientDecision = await vi.waitUntil(async () => {
      const { decisions } = (await company.owner.call('GET', `/rooms/${id}/spaces/ambient-decisions`)).body;
      return decisions.find(({ messages }: AmbientDecision) => messages[0]?.id === postId);
    });
    // The decision can be there before its message is. Without a posted answer there is nothing to
    // wait for, and waiting would end in a timeout.
    if (decision.posted) await vi.waitUntil(() => answers().length > before);
    // Silence adds nothing, even where the fact was written down. Only an answer without the fact
    // is kept, with its text for the failure message.
    wrong.push(
      ...answers()
        .slice(before)
        .flatMap(({ content }) => (content.includes(fact) ? [] : content)),
    );
    // Else it would soon have said enough for the day.
    company.server.ctx.db.prepare('UPDATE ambient_decisions SET created_at = 0').run();
  }
  // A server that never speaks would have no wrong answers either, so at least three must have
  // come.
  expect(answers().length).toBeGreaterThan(2);
  expect(wrong.length, wrong.join('\n\n')).toBeLessThanOrEqual(facts.size / 50);
});
