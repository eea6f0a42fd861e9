import { createContext, type Dispatch, type SetStateAction, useContext, useEffect, useState } from 'react';

/** What was chosen on the page around, by name. It outlasts the page. */
export const ChoicesContext = createContext<Map<string, unknown> | null>(null);

/** State that is as it was when somebody comes back to the page, such as its search or a folded group. */
export function useChoice<T>(name: string, first: T): [T, Dispatch<SetStateAction<T>>] {
  const choices = useContext(ChoicesContext);
  const [value, setValue] = useState<T>(() => (choices?.has(name) ? (choices.get(name) as T) : first));
  useEffect(() => void choices?.set(name, value), [choices, name, value]);
  return [value, setValue];
}
