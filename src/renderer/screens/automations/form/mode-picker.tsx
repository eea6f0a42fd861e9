import type { AutomationMode } from '../../../../common/automations';
import { RadioCards } from '../../../kit/radio-cards';
import { MODE_OPTIONS } from '../../../widgets/automations/automation-labels';

export const ModePicker = (props: { value: AutomationMode; onChange: (mode: AutomationMode) => void }) => (
  <RadioCards label="Autonomy" options={MODE_OPTIONS} className="grid-cols-1 @lg:grid-cols-3" {...props} />
);
