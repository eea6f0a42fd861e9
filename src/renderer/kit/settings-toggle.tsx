import { Switch, type SwitchProps } from './switch';

/** The large switch of settings rows, always with a name of its own. */
export const Toggle = (props: SwitchProps & { label: string }) => <Switch size="lg" {...props} />;
