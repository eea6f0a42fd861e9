import { Switch, type SwitchProps } from './switch';

/** The small switch of rows and cards. */
export const Toggle = (props: SwitchProps) => <Switch {...props} />;
