import type { BridgeKind } from '../../../common/bridges/bridge-kinds.ts';
import type { CalendarKind } from '../../../common/connectors/calendar-kinds.ts';
import { escapeMarkdown } from '../../../common/text/escape.ts';
import { visibleLine } from '../../../common/text/visible-text.ts';
import type { Connector } from '../../storage/connectors/connector.ts';
import type { NewTask } from '../../tasks/work/changes/create-task.ts';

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

interface Words {
  title: string;
  /** Why it stopped. It may be a server's own words. */
  why?: string;
  /** What the person can do, and where. */
  remedy: string;
  /** It is switched off: nobody tries it before the person. */
  isOff?: boolean;
}

/** A to-do about a connection, for whoever sits at this PC. */
export function personTodo({ title, why = '', remedy, isOff }: Words): ConnectionWork {
  const reason = escapeMarkdown(visibleLine(why, 500)).replace(/([^.!?])$/, '$1.');
  const ending = `This to-do closes itself once it works again${isOff ? '' : '; Tamsel also tries it once a day'}.`;
  return {
    title: visibleLine(title, 150),
    notes: [reason, remedy, ending].filter(Boolean).join(' '),
    assigneeKind: 'human',
  };
}
