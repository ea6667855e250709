import { setTimeout as delay } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import { Desk } from './desk.ts';

const [iconic, toManager, byProgram, byPerson] = [3, 0x180000, 1, 2];
const noKeyboard = [1, 0, 0, 0, 0, 0, 0, 0, 0];
const maxTries = 500;
const pauseMs = 2;

/**
 * Whenever an agent opens its browser or clicks in it, the browser brings its window to the front, where it takes what
 * the person is typing. Here such a window is minimised again at once, and has no keyboard, until somebody wants it.
 */
export class AgentWindows {
  readonly #profileOf = new Map<number, string>();
  /** The profiles whose windows a person wants to see, and whether that is only until they minimise them. */
  readonly #wanted = new Map<string, 'told' | 'from the task bar'>();

  /** Of all browsers whose profile lies in `folder`. */
  static async watch(display: string, folder: string): Promise<AgentWindows> {
    const desk = await Desk.connect(display);
    const names = ['_NET_ACTIVE_WINDOW', 'WM_CHANGE_STATE', 'WM_HINTS'];
    const [activate = 0, changeState = 0, hints = 0] = await Promise.all(names.map((name) => desk.atom(name)));
    return new AgentWindows(desk, folder, { activate, changeState, hints });
  }

  private constructor(
    private readonly desk: Desk,
    private readonly folder: string,
    private readonly atoms: Record<'activate' | 'changeState' | 'hints', number>,
  ) {
    desk.onEvent((event) => void this.#hear(event).catch(() => {}));
    desk.do('ChangeWindowAttributes', desk.root, { eventMask: x11.eventMask.SubstructureNotify });
  }

  /** Who shows or hides the windows themselves says so here before. */
  async want(profile: string, wanted: boolean): Promise<void> {
    if (wanted) this.#wanted.set(profile, 'told');
    else this.#wanted.delete(profile);
    for (const [window, its] of this.#profileOf) if (its === profile) await this.#giveKeyboard(window, wanted);
    await this.desk.settled();
  }

  close(): void {
    this.desk.close();
  }

  async #hear({ name, wid, parent, overrideRedirect, message_type, data }: XEvent): Promise<void> {
    if (name === 'CreateNotify' && parent === this.desk.root && !overrideRedirect) return this.#meet(wid);
    const profile = this.#profileOf.get(wid);
    if (profile === undefined) return;
    if (name === 'DestroyNotify') this.#profileOf.delete(wid);
    if (name === 'UnmapNotify' && this.#wanted.get(profile) === 'from the task bar') await this.want(profile, false);
    if (this.#wanted.has(profile)) return;
    const asksFor = name === 'ClientMessage' && message_type === this.atoms.activate ? data[0] : undefined;
    if (name === 'MapNotify' || asksFor === byProgram) this.#tell(wid, this.atoms.changeState, iconic);
    if (asksFor === byPerson) {
      this.#wanted.set(profile, 'from the task bar');
      await this.#giveKeyboard(wid, true);
      this.#tell(wid, this.atoms.activate, byPerson);
    }
  }

  /** A browser writes its profile there a moment after it has made the window. */
  async #meet(window: number): Promise<void> {
    const { desk, folder } = this;
    let name = '';
    for (let tries = 0; !name && tries < maxTries; tries++) {
      if (tries > 0) await delay(pauseMs);
      name = await desk.text(window, 'WM_CLASS');
    }
    const [, profile = ''] = /\((\/.+)\)\0/.exec(name) ?? [];
    if (!profile.startsWith(`${folder}/`)) return;
    this.#profileOf.set(window, profile);
    desk.do('ChangeWindowAttributes', window, { eventMask: x11.eventMask.StructureNotify });
    if (!this.#wanted.has(profile)) await this.#giveKeyboard(window, false);
  }

  async #giveKeyboard(window: number, has: boolean): Promise<void> {
    if (has) this.desk.do('DeleteProperty', window, this.atoms.hints);
    else await this.desk.setProperty(window, 'WM_HINTS', 'WM_HINTS', noKeyboard);
  }

  #tell(window: number, message: number, value: number): void {
    const { desk } = this;
    desk.do('SendClientMessage', desk.root, window, message, 32, [value, 0, 0, 0, 0], toManager);
  }
}
