import type { ReactNode } from 'react';
import type { GenerativeUiProps, GenerativeUiType } from '../../../../common/generative-ui-catalog';

/** What a component of a visual is given. Nothing has checked `props`: what can't be drawn throws to the boundary. */
export interface ElementProps<Type extends GenerativeUiType> {
  props: GenerativeUiProps<Type>;
  /** In the order of the element's keys, with null for one that isn't drawn. */
  children: ReactNode[];
}
