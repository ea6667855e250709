import type { Notice } from '../../../../common/notices.ts';

export interface DueItem {
  who: string;
  title: string;
  body: string;
  taskId: string;
}

const openForMs = 6000;
const maxTitles = 5;
const dueNotice = { kind: 'todo', due: true, tag: 'due', closeAfterMs: openForMs, route: '#/tasks' } as const;

/** Joins the to-dos that come due within a few seconds into one notice per person, which replaces the one before. */
export class DueNotices {
  readonly #shown = new Map<string, { titles: string[]; until: number }>();

  notices(items: readonly DueItem[], now: number): { who: string; notice: Notice }[] {
    const lastOfEach = new Map(items.map((item) => [item.who, item]));
    return [...lastOfEach.values()].map(({ who, title, body, taskId }) => {
      const fresh = new Set(items.filter((item) => item.who === who).map((item) => item.title));
      const shown = this.#shown.get(who);
      const stillOpen = shown && shown.until > now ? shown.titles.filter((open) => !fresh.has(open)) : [];
      const titles = [...stillOpen, ...fresh].slice(-maxTitles);
      this.#shown.set(who, { titles, until: now + openForMs });
      const words =
        titles.length === 1
          ? { title: `Due: ${title}`, body, taskId }
          : { title: `${titles.length} to-dos due`, body: titles.join(' · ') };
      return { who, notice: { ...dueNotice, ...words } };
    });
  }
}
