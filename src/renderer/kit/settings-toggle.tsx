import { Switch, type SwitchProps } from './switch';

/** The large switch of settings rows, always with a name of its own. */
export function Toggle(props: SwitchProps & { label: string }) {
  return <Switch size="lg" {...props} />;
}
