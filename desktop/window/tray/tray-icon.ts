import { attempt } from '../../../common/attempt.ts';
import type { Badge } from '../../../common/desktop/host-adapter.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { MenuEntry, Tray } from '../../platform/services.ts';
import { stopShortcut } from './stop-shortcut.ts';

export type WorkEntry = { kind: 'ready'; shortcut: boolean } | { kind: 'stopped'; from?: string };

interface TrayOptions {
  tray: Tray | undefined;
  icon: string;
  /** As the window's title. */
  name(): string;
  platform: NodeJS.Platform;
  open(): void;
  quit(): void;
  stopWork?(): void;
  resumeWork?(): void;
}

interface BubbleEntry {
  shown: boolean;
  change(): void;
}

const maxChars = 127;
const answerMs = 2 * secondMs;

/** Shows that the app runs while its window is closed. */
export class TrayIcon {
  #created = false;
  #isLeaving = false;
  #badge: Badge = { count: 0 };
  #work: WorkEntry | undefined;
  #companies: MenuEntry[] = [];
  #bubble: BubbleEntry | undefined;

  constructor(private readonly options: TrayOptions) {}

  create(): void {
    const { tray, icon, open, platform } = this.options;
    if (this.#created || !tray) return;
    this.#created = true;
    tray.show(icon, () => platform !== 'darwin' && open());
    this.refresh();
  }

  setBadge(badge: Badge): void {
    this.#badge = badge;
    this.refresh();
  }

  setWorkStop(entry: WorkEntry | undefined): void {
    if (JSON.stringify(entry) === JSON.stringify(this.#work)) return;
    this.#work = entry;
    this.refresh();
  }

  setBubble(entry: BubbleEntry | undefined): void {
    this.#bubble = entry;
    this.refresh();
  }

  setCompanies(entries: MenuEntry[]): void {
    this.#companies = entries;
    this.refresh();
  }

  /** Stays as it is until it goes: a panel that is about to ask for a changed menu may crash when the icon leaves first. */
  letGo(): void {
    this.#isLeaving = true;
  }

  refresh(): void {
    if (this.#isLeaving) return;
    this.#showText();
    if (this.#created) attempt(() => this.options.tray?.setMenu(this.#menu()));
  }

  /** Without one, nothing shows that the app goes on when its window closes. */
  async isSeen(): Promise<boolean> {
    const seen = this.#created && this.options.tray?.isSeen().catch(() => false);
    if (!seen) return false;
    // The person waits for a window to close, and a desktop in trouble may not answer.
    return (await waitAtMost(answerMs, seen)) && seen;
  }

  destroy(): void {
    if (this.#created) attempt(() => this.options.tray?.hide());
    this.#created = false;
  }

  #showText(): void {
    const { count } = this.#badge;
    const badge = count > 0 ? ` (${count > 999 ? '999+' : count})` : '';
    const stopped = this.#work?.kind === 'stopped' ? ' – Agent work stopped' : '';
    const text = firstChars(`${this.options.name()}${badge}${stopped}`, maxChars);
    if (this.#created) attempt(() => this.options.tray?.setText(text));
  }

  #menu(): MenuEntry[] {
    const { open, quit } = this.options;
    const companies: MenuEntry[] = this.#companies.length > 0 ? ['line', ...this.#companies] : [];
    const bubble = this.#bubble;
    const bubbleEntry = bubble && { label: bubble.shown ? 'Hide bubble' : 'Show bubble', run: () => bubble.change() };
    const first: MenuEntry[] = [{ label: 'Open', run: open }, ...(bubbleEntry ? [bubbleEntry] : [])];
    return [
      ...first,
      ...this.#workEntries(),
      ...companies,
      'line',
      { label: ['Quit', this.#badge.atQuit].filter(Boolean).join(' – '), run: quit },
    ];
  }

  #workEntries(): MenuEntry[] {
    const { stopWork, resumeWork } = this.options;
    const work = this.#work;
    if (work?.kind === 'stopped') return resumeWork ? [{ label: 'Resume agent work', run: resumeWork }] : [];
    if (!work || !stopWork) return [];
    const shortcut = work.shortcut ? stopShortcut.shown : undefined;
    return [{ label: 'Stop all agent work', run: stopWork, shortcut }];
  }
}
