import type { Notice } from '../../../../common/notices.ts';
import { listPortion } from '../../../../common/portion.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';

export interface DueItem {
  who: string;
  title: string;
  body: string;
  taskId: string;
}

/** What comes due so soon after is told along. */
const joinedMs = 6000;
const maxTitles = 5;
const dueNotice = { kind: 'todo', due: true, route: '#/tasks' } as const;

/** Joins the to-dos that come due within a few seconds into one notice per person. Others stay beside it. */
export class DueNotices {
  readonly #shown = new Map<string, { titles: string[]; until: number; tag: string }>();

  notices(items: readonly DueItem[], now: number): { who: string; notice: Notice }[] {
    const lastOfEach = new Map(items.map((item) => [item.who, item]));
    return [...lastOfEach.values()].map(({ who, title, body, taskId }) => {
      const fresh = new Set(items.filter((item) => item.who === who).map((item) => item.title));
      const shown = this.#shown.get(who);
      const joins = shown && shown.until > now ? shown : { titles: [], tag: `due:${taskId}` };
      const stillOpen = joins.titles.filter((open) => !fresh.has(open));
      const titles = [...stillOpen, ...fresh];
      const { items: newest, rest } = listPortion(titles.toReversed(), maxTitles, (left) => `${left} more`);
      this.#shown.set(who, { titles, until: now + joinedMs, tag: joins.tag });
      const words =
        titles.length === 1
          ? { title: `Due: ${title}`, body, taskId }
          : { title: `${titles.length} to-dos due`, body: presentTexts([...newest, rest]).join(' · ') };
      return { who, notice: { ...dueNotice, tag: joins.tag, ...words } };
    });
  }
}
