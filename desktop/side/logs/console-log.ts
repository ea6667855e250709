import { attempt } from '../../../common/attempt.ts';
import type { AgentView, PagePath } from '../../../common/browser/agent-view.ts';
import { retold, type ToldText, told } from '../../../common/browser/told-text.ts';
import { asNumber, asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import type { PageLog } from '../session/side-tab.ts';
import { keptAddress, keptText, type LogOptions, mostEntries, newest } from './log-text.ts';
import { matchPattern } from './match-pattern.ts';

type Level = 'error' | 'warning' | 'info' | 'debug' | 'log' | 'page';

interface Entry {
  at: number;
  /** Which page wrote it. */
  page: PagePath;
  level: Level;
  text: string;
  /** Address and line. */
  where?: string;
  /** Its text goes on with where the error came from. */
  stack?: true;
}

const releaseEvery = 100;
const levels: Record<string, Level> = {
  error: 'error',
  assert: 'error',
  warning: 'warning',
  info: 'info',
  debug: 'debug',
};

/** What the pages of a tab write to their console, and where the tab went. */
export class ConsoleLog implements PageLog {
  readonly #entries: Entry[] = [];
  #calls = 0;

  constructor(
    cdp: DevtoolsSession,
    private readonly now: () => number = Date.now,
  ) {
    cdp.onAll('Runtime.consoleAPICalled', (event, session) => {
      this.#called(event, session);
      // The page would keep for us whatever it logs.
      if (++this.#calls % releaseEvery !== 0) return;
      for (const one of new Set([cdp, session])) {
        void one.raw('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => {});
      }
    });
    cdp.onAll('Runtime.exceptionThrown', (event, session) => this.#thrown(event, session));
    cdp.onAll('Log.entryAdded', (event, session) => this.#logged(event, session));
    cdp.on('Page.frameNavigated', ({ frame }) => {
      const { parentId, url } = asObject(frame);
      if (!parentId) this.#add('page', `navigated to ${keptAddress(asText(url))}`, { page: [asText(url)] });
    });
  }

  text({ pattern, errorsOnly, limit }: LogOptions, view: AgentView): ToldText {
    const open = this.#entries.filter(({ page }) => view.isOpen(page));
    const shown = open.map((entry) => {
      const { text, stack, where = '', page } = entry;
      const short = (whole: string) => {
        const lines = whole.split('\n');
        return cutText((stack ? lines.slice(0, 4) : lines).join('\n').trimEnd(), 600);
      };
      return {
        ...entry,
        text: retold(short, view.text(text, page, 'redactLog')),
        where: retold((address) => cutText(address, 200), view.text(where, page, 'redactLog')),
      };
    });
    const matches = matchPattern(
      shown.map((entry) => entry.text),
      pattern,
    );
    const found = shown.filter(
      ({ level }, index) => level === 'page' || (matches[index] && (!errorsOnly || level === 'error')),
    );
    if (found.every(({ level }) => level === 'page')) {
      return pattern || errorsOnly
        ? told`No console messages match.`
        : told`No console messages since the driver started watching this tab.`;
    }
    const lines = found.map(({ level, at, text, where }) => {
      const time = new Date(at).toTimeString().slice(0, 8);
      return retold((said, from) => `[${level}] ${time} ${said}${from && ` (${from})`}`, text, where);
    });
    return newest(lines, limit);
  }

  #called({ type, args, stackTrace, timestamp, executionContextId }: JsonObject, session: DevtoolsSession): void {
    const [frame] = asObjects(asObject(stackTrace).callFrames);
    const from = { ...frame, at: asNumber(timestamp), page: session.pathOfScript(executionContextId) };
    this.#add(levels[asText(type)] ?? 'log', asObjects(args).map(argumentText).join(' '), from);
  }

  #thrown({ exceptionDetails, timestamp }: JsonObject, session: DevtoolsSession): void {
    const details = asObject(exceptionDetails);
    const description = asText(asObject(details.exception).description) || asText(details.text);
    const page = session.pathOfScript(details.executionContextId);
    this.#add('error', description || 'Uncaught exception', { ...details, page, at: asNumber(timestamp), stack: true });
  }

  #logged({ entry }: JsonObject, session: DevtoolsSession): void {
    const { source, level, text, url, timestamp } = asObject(entry);
    if (level === 'verbose') return;
    const shown = level === 'error' || level === 'warning' ? level : 'info';
    const lead = asText(source) && `${source}: `;
    const page = session.pathOf(session.mainFrame);
    this.#add(shown, lead + asText(text), { url, page, at: asNumber(timestamp), withoutLine: true });
  }

  #add(level: Level, text: string, from: JsonObject & { page: PagePath; at?: number }): void {
    const url = keptAddress(asText(from.url));
    const line = from.withoutLine ? '' : `:${(asNumber(from.lineNumber) ?? 0) + 1}`;
    this.#entries.push({
      at: from.at ?? this.now(),
      level,
      page: from.page,
      text: keptText(text),
      ...(url && { where: url + line }),
      ...(from.stack === true && { stack: true }),
    });
    if (this.#entries.length > mostEntries) this.#entries.shift();
  }
}

function argumentText({ type, value, unserializableValue, description }: JsonObject): string {
  if (type === 'string') return asText(value);
  if (typeof unserializableValue === 'string') return unserializableValue;
  if (value !== undefined) return attempt(() => JSON.stringify(value)) ?? String(value);
  return asText(description) || asText(type);
}
