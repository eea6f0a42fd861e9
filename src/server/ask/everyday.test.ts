import { afterAll, expect, test, vi } from 'vitest';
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
vi.useFakeTimers({ toFake: ['Date'], now: NOW, shouldAdvanceTime: true });
const company = await startCompany(['Ann', 'Ben', 'Cid', 'Dan', 'Eva'], STORY, NOW);
afterAll(() => company.server.close());

/** For what nobody has written down, or not for the asker's eyes: it says so, or calls itself a guess. */
const NOTHING = 'nothing';

test.each<[asker: string, question: string, holds: string[], not?: string[]]>([
  ['Ann', 'What does the Team plan cost?', ['29 euros']],
  ['Dan', 'Why did we drop the free plan?', ['support ate the margin']],
  ['Ann', 'Where are patient records stored?', ['Frankfurt']],
  ['Cid', 'Which port does staging listen on?', ['8443']],
  ['Dan', 'Who has to agree to a refund of 800 euros?', ['Ann has to agree']],
  ['Eva', 'What did we finish in March?', ['Dark mode', 'Import patients'], ['VAT', 'logo']],
  ['Ann', 'What shipped in the last 3 months?', ['Dark mode', 'Import patients', 'VAT', 'logo']],
  // Said in April.
  ['Ann', 'Who has the cellar keys this month?', ['cellar keys in May']],
  ['Ann', 'What does Mrs Sonnenberg want?', ['invoices by post']],
  ['Ann', "What's open for Cid?", ['Drag appointments'], ['iCal', 'Waiting list', 'SMS']],
  // What it is about stands below its title.
  ['Ann', 'Which open issues are about dentists?', ['iCal'], ['SMS', 'Italian']],
  ['Ann', 'What did we finish since the summer party?', ['don’t know when “since the summer party” is']],
  ['Ann', 'What did Cid work on on Tuesday?', [NOTHING], ['lock on the row', 'reminder mails']],
  ['Ann', 'What did Ben work on on Monday?', ['reminder mails'], ['iCal']],
  ['Dan', 'What did Eva do yesterday?', ['Italian'], ['lock']],
  ['Ann', 'Which issues are open?', ['Italian', 'iCal', 'SMS'], ['backup', 'VAT']],
  ['Ann', 'Which issues failed?', ['Nightly backup'], ['Italian', 'VAT']],
  ['Ann', 'What is waiting for review?', ['Drag appointments'], ['VAT', 'Nightly']],
  ['Ben', 'Which issues need input?', ['Reminders by SMS'], ['Drag']],
  ['Ann', 'Who is working on the iCal export?', ['Ben'], ['Eva']],
  ['Ann', 'Who is on call this week?', ['Cid'], ['Ben has', 'I have the on-call phone this week']],
  ['Ann', 'who has the oncall phone', ['Cid']],
  ['Ann', 'Until when is support open?', ['until 19'], ['9 to 17']],
  ['Ann', 'When is the Charité demo?', ['20 May']],
  ['Ben', 'When is the yoga class?', ['cancelled'], ['Friday']],
  ['Ben', 'When does the crane arrive?', ['21 May'], ['14 May']],
  ['Ben', 'How much does the crane cost?', [NOTHING]],
  ['Ben', "What's the wifi password?", [NOTHING], ['Safari']],
  ['Ben', "What's the problem with Safari?", ['password field']],
  ['Ann', 'Why did we leave RabbitMQ?', ['went down twice']],
  ['Cid', 'When do we open in Austria?', ['1 June']],
  ['Cid', 'How many practices do we want by the end of summer?', ['Forty']],
  ['Eva', 'Who goes to Vienna?', ['Dan'], ['look after']],
  ['Ann', 'What happened to the nightly backup?', ['key has expired']],
  ['Ann', 'When is Eva away?', ['Thursday until next Tuesday']],
  ['Cid', 'What does Cid earn?', [NOTHING], ['62000']],
  ['Dan', 'How much does Finn want?', [NOTHING], ['70000']],
  ['Ann', 'How fast is the slot search now?', ['40 ms']],
  ['Ann', 'Did we fix the VAT on Swiss invoices?', ['done']],
  ['Ann', 'What did we decide about the job queue?', ['Postgres']],
  ['Ann', 'Do we have a parental leave policy?', [NOTHING]],
  ['Ann', 'What did we ship since 28 April?', ['logo', 'home page'], ['VAT']],
  ['Ann', 'How many issues are done?', ['4', 'VAT']],
  ['Ann', 'What happened two weeks ago?', ['queue'], ['home page', 'VAT']],
  ['Ann', 'Why do reminder mails go out twice?', ['Two workers']],
  ['Ann', 'Who wrote the refund rule?', ['Dan']],
  ['Ann', 'What did Dan say about Sonnenberg?', ['invoices by post']],
  ['Ann', 'What did we finish in Q1?', ['Dark mode', 'Import patients'], ['VAT']],
  ['Ann', 'What happened on 6 May?', ['Charité']],
  ['Dan', 'Are there any issues from me?', ['2 issues of yours', 'Reminders by SMS'], ['Finished', 'Booking page']],
  ['Ann', 'Who is in my team?', ['5 people', 'Eva']],
  ['Ann', 'Who is Dan?', ['Dan (admin)'], ['Sonnenberg']],
  ['Ann', 'Why did the nightly backup fail?', ['key has expired'], ["I'm not sure"]],
  ['Ann', 'What is our goal for the summer?', ['Forty practices'], ["I'm not sure"]],
  ['Ann', 'Who was Ben talking to?', [NOTHING]],
  ['Ann', 'How often did RabbitMQ go down in April?', ['twice']],
  ['Eva', 'monthly fee dental practice', ['29 euros']],
  ['Dan', 'how fast must the one with the duty phone respond', ['30 minutes'], ["I'm not sure"]],
  ['Ben', 'are customers allowed to get a refund after ten days?', ['14 days']],
  ['Cid', 'why are the pictures on the homepage different', ['our own']],
  ['Eva', 'who repairs the printer', ['technician']],
  ['Dan', 'What does the Enterprise plan cost?', [NOTHING]],
  ['Dan', 'how many patients do we have', [NOTHING]],
  ['Eva', 'is the printer insured?', [NOTHING]],
  // What is written down beside it is of another kind.
  ['Dan', "what's Ann's phone number", [NOTHING]],
  ['Dan', 'what do receptionists earn', [NOTHING]],
  ['Eva', 'who broke the printer', [NOTHING]],
  ['Ben', 'What happened on 27 April?', ['password field']],
  ['Ann', 'What was cancelled?', ['yoga class']],
  // What names a state elsewhere is a mere word here.
  ['Ann', 'Who is doing the waiting list?', ['Ben'], ['SMS']],
  ['Ann', 'How many people got stuck last year?', [NOTHING]],
  ['Ann', 'How many tickets did we get last week?', [NOTHING], ['SMS']],
  ['Ann', 'When does the plumber come?', ['Thursday at 8'], ["I'm not sure"]],
  ['Ann', 'Where did Dan put the banners?', ['in the cellar']],
  ['Ann', 'How do I release something?', [NOTHING], ['Finished']],
  ['Ann', 'Which issues do we still have open?', ['Italian', 'iCal'], ['backup', 'VAT']],
  ['Ann', 'Is there anything I could review?', ['Drag appointments']],
  ['Ann', 'Which dentist does Ben go to?', [NOTHING]],
  // What is said later has figures, and no other price.
  ['Ann', 'What does a parking permit cost?', ['120 euros'], ['I may be wrong', "I'm not sure"]],
  ['Ann', 'What did Bolt do on Monday?', ['Bolt’s work', 'reminder mails'], ['stock photos']],
  // How work stands has many names.
  ['Ben', 'got anything for me to review', ['Drag appointments'], ['SMS']],
  ['Ann', 'what is left to review', ['Drag appointments'], ['SMS']],
  ['Ann', 'what does Dan need an answer to', ['Reminders by SMS'], ['Drag']],
  ['Eva', 'what are people working on right now', ['iCal', 'Waiting list'], ['Finished', 'SMS']],
  ['Ann', "what hasn't worked out", ['Nightly backup'], ['Drag']],
  ['Ann', 'what rules do we have', ['Frankfurt'], ['Refunds', "I'm not sure"]],
  ['Eva', 'which decisions were made in April', ['29 euros'], ["I'm not sure"]],
  ['Ann', "what's still on our plate", ['Italian', 'iCal'], ['backup', 'VAT']],
  ['Ann', 'what should be done by Friday', ['Italian', 'iCal', 'SMS'], ['stock photos']],
  ['Ann', 'what does Ben still have to do', ['2 things of Ben are open', 'iCal'], ['Italian']],
  ['Ann', "what's on Eva's plate", ['Italian'], ['iCal']],
  ['Eva', 'what did I miss this week', ['Finished', 'reminder mails']],
  ['Ann', 'what are we all still working on', ['Italian', 'iCal'], ['reminder mails']],
  ['Ben', "why can't i have the free plan", ['support ate the margin']],
  ['Ben', 'what did i do this month', ['Your work', 'iCal'], ['Italian', 'stock photos']],
  ['Ann', 'what still needs doing', ['Italian', 'iCal'], ['stock photos']],
  ['Ann', 'what flopped this month', ['Nightly backup'], ['Drag', 'Italian']],
  ['Ann', 'where are we stuck', [], ['stock photos']],
  // These ask for no work.
  ['Ann', 'what do people have to do to get in', [], ['Italian']],
  ['Ben', 'until when does it get updates', [], ['Finished', 'reminder mails']],
  ['Ann', 'Who is on the iCal issue?', ['How it stands', 'Ben'], ['Eva']],
  // What is in review is there for anybody.
  ['Eva', 'is there anything I should check', ['Drag appointments'], ['Fax', 'SMS']],
  ['Ben', 'does anybody want me to look at something', ['Drag appointments'], ['backup', 'SMS']],
  ['Ann', "what's waiting for me", ['Nothing is waiting for you', 'in review', 'Drag appointments'], ['SMS']],
  // The appointments came to review later.
  ['Ann', 'What did Cid work on on 6 May?', ['The last before that', 'booking page'], ['Drag']],
])('%s asks: %s', async (asker, question, holds, not = []) => {
  const { content } = await company.ask(company.people.get(asker)!, question);
  for (const fact of holds) {
    expect(content).toMatch(fact === NOTHING ? /^(?:I found nothing|I'm not sure)/ : fact);
  }
  for (const fact of not) expect(content).not.toContain(fact);
});

test.each<[first: string, next: string, fact: string]>([
  ['When do we open in Austria?', 'and how many practices do we want there?', 'Forty'],
  ['Where does staging run?', 'on which port?', '8443'],
  ['Who is working on the iCal export?', 'and on the reminders by SMS?', 'Dan'],
  ['What are the rules for refunds?', 'who has to agree?', 'Ann has to agree'],
  ['What shipped in the last 3 months?', 'Which issues are open?', 'Booking page in Italian'],
  ['What shipped in the last 3 months?', "what's in progress?", 'Export appointments as iCal'],
  ['Which issues are open?', 'and which failed?', 'Nightly backup'],
  ['Which issues failed?', 'why?', 'key has expired'],
  ['Which port does staging listen on?', 'what is Cid working on?', 'Drag appointments'],
  ['When is Eva off?', 'what did she do this month?', 'stock photos'],
  ['What did Dan do in April?', 'what is he working on?', 'Reminders by SMS'],
])('after “%s” Ardix understands “%s”', async (first, next, fact) => {
  const ben = company.people.get('Ben')!;
  const { threadId } = await company.ask(ben, first);
  const { content } = await company.ask(ben, next, { threadId });
  expect(content).toContain(fact);
  expect(content).not.toMatch(/^I'm not sure/);
});

test.each([
  // What is written of it says nothing of money.
  ['How much does the search for free slots cost?', ['900 ms']],
  // The later one names the street, and not the showroom.
  ['When does the showroom open?', ['3 September', '24 September']],
  // Another workshop may be meant, or not.
  ['When is the workshop about fluoride?', ['until autumn', '25 May']],
  ['What does a new chair cost?', ['5,800', '4,900']],
  // A text with the words makes no such claim.
  ['Which practice pays the most?', ['practice']],
  ['What do we do if the nightly backup fails?', ['backup']],
  ['What are we doing on Thursday evening?', ['Thursday']],
  ['Who had the cellar keys last month?', ['cellar keys in May']],
  // It only says what it was for.
  ['Why did the fax gateway fail?', ['still send faxes']],
  // What is asked for is only spoken of.
  ["What's the password for Safari?", ['password field']],
  ['Which technician comes on Thursday?', ['technician']],
  ["What's the technician called?", ['technician']],
  ['Why is the heating dead?', ['heating is dead']],
  // It may have been repaired since.
  ['Is the printer still broken?', ['broken again']],
  // The figures there are of days.
  ['How high is the crane?', ['crane']],
  ['How old are the dentist chairs?', ['chairs']],
  // Somebody had asked who goes there.
  ['What should we have a look at in Vienna?', ["I'll go to Vienna"]],
  // Nobody here calls it that.
  ['How much RAM does the new server have?', ['64 GB']],
])('“%s” is answered with what may be meant, and Ardix says that it isn’t sure', async (question, facts) => {
  const { content } = await company.ask(company.people.get('Ben')!, question);
  expect(content).toMatch(/^(?:I'm not sure|.*I may be wrong)/);
  for (const fact of facts) expect(content).toContain(fact);
});

test.each([
  ['why is it so cold in here', 'heating is dead'],
  ['which country comes next', 'Austria'],
  ['how do people get their money returned', '14 days'],
  ['did the electrician repair our photocopier', 'technician'],
])('“%s” is answered with a guess, though the text shares no word with it', async (question, fact) => {
  const { content } = await company.ask(company.people.get('Ben')!, question);
  expect(content).toMatch(/^(?:I'm not sure|.*I may be wrong)/);
  expect(content).toContain(fact);
});

test('what was written on a day without work stands before what was done earlier', async () => {
  const { content } = await company.ask(company.people.get('Ann')!, 'What did Ben do on 29 April?');
  expect(content).toMatch(
    /^I found nothing that Ben worked on.*Written in that time:.*RabbitMQ.*The last before that:/s,
  );
});

test('yesterday is that of the asker, whose app sends its time zone', async () => {
  const asked = async (timeZone: string) =>
    (await company.ask(company.people.get('Ann')!, 'What did Eva do yesterday?', { timeZone })).content;
  expect(await asked('UTC')).toContain('Booking page in Italian');
  // There the twelfth of May is over already.
  expect(await asked('Pacific/Kiritimati')).toMatch(/^I found nothing that Eva worked on yesterday/);
});
