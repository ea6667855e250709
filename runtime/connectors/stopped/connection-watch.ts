import type { BridgeKind } from '../../../common/bridges/bridge-kinds.ts';
import type { CalendarKind } from '../../../common/connectors/calendar-kinds.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { NewTask } from '../../tasks/work/changes/new-task.ts';

/** Every kind of connection to a service outside. Each has its watch, or `connectionWatches` does not compile. */
export type ConnectionKind = Connector['transport'] | CalendarKind | BridgeKind | 'account';

export interface Connection {
  kind: ConnectionKind;
  id: string;
  name: string;
  /**
   * "stopped": it works again only once somebody has done something. "away": it fails, and is tried again by itself. None
   * while nobody knows, as before the first answer.
   */
  state?: 'works' | 'away' | 'stopped' | 'off';
  /** What is to be done about it, by the person unless it says otherwise. */
  work(before: EarlierWork): ConnectionWork;
}

export interface EarlierWork {
  /** How often it was made work today. */
  tries: number;
  /** An agent has ended that work, and it still doesn't work. */
  inVain: boolean;
}

export type ConnectionWork = Pick<NewTask, 'title' | 'notes' | 'assigneeKind' | 'assigneeId' | 'priority'>;

/** How the connections of one service stand. */
export interface ConnectionWatch {
  list(): Connection[];
  /** Calls back after every change. Gives the function that ends this. */
  follow(changed: () => void): () => void;
  /** Tries one that has stopped once more, without the person. */
  tryAgain(id: string): unknown;
}
