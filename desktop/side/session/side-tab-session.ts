import type { PickedElement } from '../../../common/desktop/web-tab-record.ts';
import type { SideTab } from './side-tab.ts';

/** What the person did in a page. */
export interface PersonInput {
  action: 'click' | 'type' | 'scroll' | 'move';
  /** In a frame of the page. */
  frame: boolean;
  /** Of the page itself only. */
  x?: number;
  y?: number;
  target?: { role?: string; name?: string; selector?: string };
}

export interface SideTabListeners {
  onPerson(tab: SideTab, input: PersonInput): void;
  /** The person pointed at an element, or left the picker. */
  onPick(tab: SideTab, picked: PickedElement | null): void;
}
