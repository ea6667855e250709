import { createContext } from 'preact';
import { useContext } from 'preact/hooks';
import { GLOBAL_SPACE } from '../../../common/records/side-tabs.ts';

export const PaneSpace = createContext(GLOBAL_SPACE);

/** The space of the pane that a view stands in. */
export function usePaneSpace(): string {
  return useContext(PaneSpace);
}
