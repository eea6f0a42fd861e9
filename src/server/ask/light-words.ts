import { byStem } from '../search/stems';
import { stemOf } from './held-words';

/** They are in many questions and say little of what is asked. */
const LIGHT_WORDS =
  `mr mrs guy guys folks lady start begin end earliest able actually agree already care must pick picked allowed always another anyone anything around available ask asked away bad best better big bit
   bring call called can cannot change come current currently day days deal different do does doing done easy else ever
   everybody everyone exactly far find first full general get getting give given go goes going gone good got great had
   handle happen happened happens hand hard have having help important instead just keep kept kind know known last late
   latest least left let like likely little long look looking lot made main make makes making many matter maybe mean
   means might month months more most much name need needed needs never new next nobody now number often old once one
   ones only open out over own part people person place plan planned plans point possible put question rather
   really right run said same say says second see seen send set shall should show side since someone something sometimes
   soon still stuff supposed sure take taken takes talk team tell thing things think thought time times today together
   told took tomorrow tonight total try turn type under up us use used uses using usually want wanted wants way week weeks
   well went where whether while whole why will within without word work worked working works would write wrote year
   years yes yesterday yet company office workspace anybody somebody currently monday tuesday wednesday thursday friday
   saturday sunday january february march april may june july august september october november december use thanks
   please many much rule rules policy process procedure info information details detail problem problems issue issues question
   date dates aren isn wasn weren hasn haven hadn doesn didn couldn wouldn shouldn ain won ok okay alright rate deadline percentage percent amount duration per via versus wrong anymore answer story topic list status situation idea ideas whats decided decide decision decisions agree agreed happening meantime meanwhile onto`.split(
    /\s+/,
  );

let lightStems: Set<string> | undefined;

export function isLightWord(word: string): boolean {
  lightStems ??= new Set(byStem(LIGHT_WORDS).keys());
  // It only shares its stem with "out".
  if (/^outings?$/.test(word)) return false;
  return lightStems.has(stemOf(word));
}
