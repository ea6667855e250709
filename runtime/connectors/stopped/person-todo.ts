import { escapeMarkdown } from '../../../common/text/escape.ts';
import { visibleLine } from '../../../common/text/visible-text.ts';
import type { ConnectionWork } from './connection-watch.ts';

interface Words {
  title: string;
  /** Why it stopped. It may be a server's own words. */
  why?: string;
  /** What the person can do, and where. */
  remedy: string;
  /** It is switched off: nobody tries it before the person. */
  isOff?: boolean;
}

/** A to-do about a connection, for the person. */
export function personTodo({ title, why = '', remedy, isOff }: Words): ConnectionWork {
  const reason = escapeMarkdown(visibleLine(why, 500)).replace(/([^.!?])$/, '$1.');
  const ending = `This to-do closes itself once it works again${isOff ? '' : '; Tamsel also tries it once a day'}.`;
  return {
    title: visibleLine(title, 150),
    notes: [reason, remedy, ending].filter(Boolean).join(' '),
    assigneeKind: 'human',
  };
}
