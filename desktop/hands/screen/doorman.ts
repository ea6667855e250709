import type { HandsGuard } from '../../../common/desktop/hands.ts';
import { showsOwnPage } from '../../../common/desktop/own-page.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import { closedApp, ownPage, ownWindow } from '../refusal.ts';
import { frameDepth, programName, type WindowFacts } from './window-facts.ts';

/** As the desktop process names its windows, of whatever company. */
const ownClass = /(^|\0)tamsel\0/i;
/** Our windows hold those of a browser. */
const contentDepth = 3;

export interface Receiver {
  /** As the window manager lists it. */
  window: number;
  pid: number;
  /** Menus and the like are not. */
  isListed?: boolean;
}

/** Knows which windows agents may operate. */
export class Doorman {
  #own = new Set<number>();
  #guard: HandsGuard = { appPids: [], apps: null };

  constructor(private readonly facts: WindowFacts) {}

  /** Looks round anew, before an input begins. */
  async expect(guard: HandsGuard | undefined): Promise<void> {
    const { facts } = this;
    this.#guard = guard ?? { appPids: [], apps: null };
    const [listed, loose] = await Promise.all([
      facts.numbers(facts.desk.root, '_NET_CLIENT_LIST'),
      facts.childrenOf(facts.desk.root),
    ]);
    const windows = [...new Set([...listed, ...loose])];
    const classes = await Promise.all(windows.map((window) => facts.text(window, 'WM_CLASS')));
    const own = windows.filter((_, at) => ownClass.test(classes[at] ?? ''));
    const inside = (await Promise.all(own.map((window) => facts.within(window, contentDepth)))).flat();
    this.#own = new Set([...this.#guard.appPids, ...(await Promise.all(inside.map((window) => facts.pidOf(window))))]);
    this.#own.delete(0);
  }

  /** A window of this app, a browser's that shows our page, or a dialog that another program shows for one of them. */
  async isOurs({ window, pid, title }: { window: number; pid: number; title: string }): Promise<boolean> {
    if (this.#own.has(pid) || showsOwnPage(title)) return true;
    const [above = 0] = await this.facts.numbers(window, 'WM_TRANSIENT_FOR');
    if (!above) return false;
    const [pidAbove, titleAbove] = await Promise.all([this.facts.pidOf(above), this.facts.titleOf(above)]);
    return this.#own.has(pidAbove) || showsOwnPage(titleAbove);
  }

  /** Refuses a child of the root that is closed to agents, and says who would get an input there. */
  async admit(outermost: number): Promise<Receiver> {
    if (!outermost) return this.#admitProgram({ window: 0, pid: 0 });
    const { facts } = this;
    const windows = await facts.within(outermost, frameDepth);
    const about = await Promise.all(
      windows.map(async (window) => {
        const [pid, kind, title, state, above] = await Promise.all([
          facts.pidOf(window),
          facts.text(window, 'WM_CLASS'),
          facts.titleOf(window),
          facts.numbers(window, 'WM_STATE'),
          facts.numbers(window, 'WM_TRANSIENT_FOR'),
        ]);
        return { window, pid, kind, title, isListed: state.length > 0, above: above[0] };
      }),
    );
    const receiver = about.find(({ isListed }) => isListed) ?? about[0];
    if (!receiver) return { window: 0, pid: 0 };
    const [pidAbove, kindAbove, titleAbove] = receiver.above
      ? await Promise.all([
          facts.pidOf(receiver.above),
          facts.text(receiver.above, 'WM_CLASS'),
          facts.titleOf(receiver.above),
        ])
      : [0, '', ''];
    const isOwn = about.some(({ pid, kind }) => this.#own.has(pid) || ownClass.test(kind));
    // A dialog that another program shows for one of our windows.
    if (isOwn || this.#own.has(pidAbove) || ownClass.test(kindAbove)) throw ownWindow();
    if ([titleAbove, ...about.map(({ title }) => title)].some(showsOwnPage)) throw ownPage();
    return this.#admitProgram(receiver);
  }

  async admitPid(pid: number): Promise<void> {
    if (this.#own.has(pid)) throw ownWindow();
    await this.#admitProgram({ window: 0, pid });
  }

  async #admitProgram(receiver: Receiver): Promise<Receiver> {
    const { pid } = receiver;
    const { apps } = this.#guard;
    if (apps) {
      const name = pid ? await programName(pid) : '';
      if (!apps.includes(appKey(name))) throw closedApp(name);
    }
    return receiver;
  }
}
