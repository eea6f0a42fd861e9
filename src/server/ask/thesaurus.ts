/** Words of working life that people use for one another. What is asked with one of them may be answered with another. */
import { byStem } from '../search/stems';

const GROUPS = `
price cost costs charge fee pricing rate expensive cheap euro euros dollar dollars pay paid
buy purchase order bought supplier source
customer client buyer subscriber people
supplier vendor provider manufacturer partner
ship send deliver dispatch shipping delivery parcel package post
return refund reimburse reimbursement back
warranty guarantee
holiday vacation leave absent absence pto away
away off out gone absent
back away
leave out exit
holiday closed
sick ill unwell
salary wage earn earnings raise compensation
meeting standup sync
demo presentation pitch
lunch meal eat food dinner canteen
start begin began kickoff
launch release go-live live rollout deploy deployment publish ship shipped
end finish finished complete completed over done
stop quit cancel drop dropped abandon discontinue leave left
error bug fault problem defect crash failure trouble wrong broken
fix fixed repair solve solved resolve resolved mend mended patch prevent
slow fast quick speed performance latency quickly faster
reason cause why because
choose chose pick picked select decide decided agreed settled opt
replace replaced switch switched swap migrate migrated move moved change changed instead
phone telephone mobile cell
mail email e-mail letter
laptop computer notebook
office building workplace desk
contract agreement deal
lawyer attorney
accountant bookkeeper
invoice bill billing
expense expenses receipt receipts
hand submit submitted
money budget funds cash funding
runway money cash
goal target objective aim
deadline due
hire recruit candidate applicant
employee staff colleague
test tested tester testers trial try tried experiment
guide manual documentation docs handbook instructions
picture photo image photos
colour color
website site homepage
login signin authentication authenticate log-in sign-in
password passcode passphrase credentials
wifi wlan wireless wi-fi
backup backups copy
store stored save saved keep kept live lives hold
delete remove removed erase erased
rid remove removed drop dropped discard away
restart reboot reset
stand booth stall
fair show
allow allowed permit permitted may can
forbid forbidden ban banned prohibit prohibited never must
party celebration celebrate birthday event
fair conference exhibition expo
travel trip fly flight visit
plane air airplane aircraft
surgery operation
increase grow rise up higher
decrease reduce reduced lower cut
damage damaged broken defect
account user
inactive unused idle
add attach upload
attempt attempts try tries
theft stolen steal
large big huge
small little tiny
previous former old earlier
answer reply respond response
discuss talk talked
complain complaint complaints feedback
feedback opinion
subscription plan tier
discount rebate coupon voucher off
gift present
oncall on-call pager duty standby
responsible owner owns maintain maintains look-after handles head lead leads runs manager
translation translate translated localisation localization
warehouse storage
stock inventory available
outage downtime down offline
battery accumulator
humidity moisture damp wet
temperature heat warm degrees
frost freeze freezer cold
app application program software
payment payments checkout
analytics tracking statistics metrics
privacy gdpr
licence license
limit maximum max cap quota most
minimum min least
library framework dependency
frontend ui interface
repository repo
staging test-server
production prod
domain url link address
certificate ssl tls
newsletter mailing
signup register registration sign-up
competitor rival
revenue sales turnover
sell sold sale
rent lease
onboarding introduction
training course workshop
database db
job jobs task tasks
queue backlog
weekly week
daily day
nightly night
monthly month
twice double duplicate duplicates
rule policy guideline
rewrite rewritten refactor refactored
late delayed delay postponed postpone
postpone postponed moved shifted
early earlier
hours opening open
afternoon pm
morning am
child kid kids children
customers users
seat licence user
merge merged land landed
permission permissions access right rights
product products item items article articles goods
missing lack lacks lacking without
christmas xmas
quit resign notice leave
churn churned lost lose left
replace substitute stand cover deputy
work remote home
colleague colleagues teammate
electricity power
signal reception coverage
forget forgot forgotten lost
unhappy dissatisfied annoyed complain complaint hate dislike
guest guests visitor visitors customer customers people
visit visitor visitors come coming
quiet calm
stuck frozen freeze freezes hangs jammed
borrow borrowed lend lent loan
alone unaccompanied
`;

/** Those whose forms no ending tells. */
const IRREGULAR = `
lose lost loss
buy bought
send sent
take took taken
make made
write wrote written
choose chose chosen
pay paid payed
sell sold
leave left
find found
keep kept
build built
break broke broken
speak spoke spoken
begin began begun
come came
give gave given
grow grew grown
fall fell fallen
hold held
meet met
run ran
win won
think thought
forget forgot forgotten
steal stole stolen
drive drove driven
fly flew flown
eat ate eaten
draw drew drawn
hide hid hidden
rise rose risen
bring brought
teach taught
lend lent
spend spent
mean meant
hear heard
freeze froze frozen
wake woke
hang hung
quit quits
shut closed
woman women
man men
child children
person people
mouse mice
tyre tire
colour color
centre center
metre meter
litre liter
fibre fiber
grey gray
mould mold
catalogue catalog
programme program
licence license
defence defense
cheque check
aluminium aluminum
`;

function groupedByStem(text: string): Map<string, string[]> {
  const groups = new Map<string, string[]>();
  for (const line of text.trim().split('\n')) {
    const group = line.split(' ');
    for (const stem of byStem(group).keys()) groups.set(stem, [...(groups.get(stem) ?? []), ...group]);
  }
  return groups;
}

let groups: { alike: Map<string, string[]>; forms: Map<string, string[]> } | undefined;

function others(kind: 'alike' | 'forms', word: string): string[] {
  // Stemming takes its time, so nobody waits for it who never asks.
  groups ??= { alike: groupedByStem(GROUPS), forms: groupedByStem(IRREGULAR) };
  const [stem = word] = byStem([word]).keys();
  return [...new Set(groups[kind].get(stem))].filter((other) => other !== word);
}

export const wordsLike = (word: string): string[] => others('alike', word);

/** "Lost" for "lose". */
export const otherFormsOf = (word: string): string[] => others('forms', word);
