import { Switch, type SwitchProps } from './switch';

/** The small switch of rows and cards; workspace settings use the success tone. */
export function Toggle(props: SwitchProps & { tone?: 'accent' | 'success' }) {
  return <Switch size="md" {...props} />;
}
