// What the person's tabs and the agents who work in them ask of each other.
import type { PickedElement, WebDownloadRecord } from '../../common/desktop/web-tab-record.ts';
import type { WebTab } from '../platform/web-tabs.ts';

/** Who opened a tab for an agent, as the layout keeps it. */
export interface TabOpener {
  id: string;
  name: string;
  chatId?: string;
  at?: number;
}

export interface PersonTab {
  id: string;
  space: string;
  url: string;
  title: string;
  by?: TabOpener;
}

export interface AgentsPage {
  url: string;
  by: TabOpener;
  /** Of an agent that has split its work: each part has a preview of its own. */
  part?: string;
  space: string;
  /** In front, where the person sees it. */
  show: boolean;
  /** In a tab of its own that stays; else in the agent's preview, which its next page replaces. */
  keep: boolean;
  /** Before anything is loaded. */
  before?(id: string, tab: WebTab): Promise<void>;
}

/** The person's tabs, for whoever works in them. */
export interface PersonTabs {
  list(): PersonTab[];
  /** In front now. */
  shownIn(space: string): string | undefined;
  lastShownIn(space: string): string | undefined;
  /** Loads it first where only its address is left, and keeps it painting. `watching` is no use that would count. */
  page(id: string, options?: { watching?: boolean }): WebTab | undefined;
  /** Gives the tab. Fails with a text for the agent. */
  open(page: AgentsPage): Promise<string>;
  /** False where something is not sent yet. `isOwn`: an agent opened it, and the person has left it alone. */
  close(id: string, isOwn: boolean): Promise<boolean>;
  /** It is no preview any more. */
  keep(id: string): void;
  /** Nobody watches it any more. */
  release(id: string): void;
  /** How large it is out of sight; without a size, its own. False while the person has it in the window. */
  resize(id: string, size?: { width: number; height: number }): boolean;
  picked(id: string, element: PickedElement | null): void;
  /** The last file that its page saves. */
  download(id: string): WebDownloadRecord | undefined;
}

/** The agents' side of it. */
export interface TabWorkers {
  /** Which page a tab has from now on; none once it is unloaded. */
  tab(id: string, tab: WebTab | undefined): void;
  /** The person steered it with the window's own controls. */
  personUsed(id: string): void;
  /** When somebody last pressed or entered something in it; 0 for never. */
  usedAt(id: string): number;
  /** Nobody else has done so since the person did. */
  isPersons(id: string): boolean;
  /** When the person last typed into the page that it shows; 0 for never. */
  writtenAt(id: string): number;
  /** Loading its address would not bring back what is in its page, as far as anybody knows. */
  isOnlyCopy(id: string): boolean;
  /** Its site would ask before the person leaves it. Never takes long. */
  holdsUnsent(id: string): Promise<boolean>;
  /** Whether the page took it. */
  pick(id: string, on: boolean): Promise<boolean>;
  /** Somebody on another device looks at it. */
  watched(id: string): boolean;
}
