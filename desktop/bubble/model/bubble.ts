import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { attempt } from '../../../common/attempt.ts';
import type { WindowTarget } from '../../../common/desktop/desktop-api.ts';
import type { BubbleGesture } from '../../../common/desktop/web-tab-record.ts';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { MenuEntry } from '../../platform/services.ts';
import type { Rectangle } from '../../platform/shell.ts';
import type { BubbleAction } from './bubble-action.ts';
import type { BubbleWork } from './bubble-work.ts';
import { HeldDictations, type HeldOptions } from './held-dictations.ts';
import type { Recording } from './recording.ts';
import {
  centeredDot,
  clampInto,
  dotAt,
  dotBesideTab,
  dotOfPanel,
  firstDot,
  type Look,
  middleOf,
  onOtherArea,
  type Point,
  placeOfLook,
  resized,
} from './shapes-and-places.ts';

export interface Shot {
  data: Uint8Array;
  mime: string;
  /** A small one, as a data address. */
  thumb: string;
}

export interface BubbleView {
  look: Look;
  /** The small pictures. */
  shots: string[];
  text: string;
  /** How often spoken words were put behind the text. */
  added: number;
  note?: string;
  done?: true;
  /** The words of the pill. */
  call?: { title: string };
  /** They are of a reminder whose time has come, and no call's. */
  due?: true;
  /** Those that open and close it work. */
  hasKeys?: true;
  /** Who gets what is sent, where the PC has several companies. */
  company?: string;
  /** The one that the person chose in the app; else the system's. */
  shade?: 'light' | 'dark';
}

/** What is kept between two starts. */
export interface BubblePlace {
  x: number;
  y: number;
  look: 'dot' | 'tab';
  /** The free part of the screen that it was put on, which may be another one by now. */
  area?: Rectangle;
  hidden?: true;
  /** The person has read that a picture of the screen goes along. */
  toldOfShot?: true;
  /** Written, and not sent yet. */
  draft?: { text: string; clientId: string };
}

/** The window that the bubble fills. */
export interface BubbleFrame {
  readonly bounds: Rectangle;
  setBounds(place: Rectangle, look: Look): void;
  /** Of the screen nearest to the point, without panels and docks. */
  workArea(point: Point): Rectangle;
  cursor(): Promise<Point>;
  show(look: Look, focus: boolean): void;
  hide(): void;
  redraw(): void;
  menu(entries: MenuEntry[]): void;
}

export interface DueReminder {
  title: string;
  /** Nothing for several at once. */
  taskId?: string;
}

export interface BubbleCall {
  conversationId: string;
  title: string;
}

interface BubbleOptions {
  frame: BubbleFrame;
  work: BubbleWork;
  company(): string | undefined;
  /** Of the screen at this point. */
  shot(at: Point): Promise<Shot>;
  /** The person is in the app's window. */
  appInFront: boolean;
  recording(take: number): Recording | undefined;
  /** The person speaks right now. */
  isRecording(): boolean;
  kept: BubblePlace | undefined;
  keep(place: BubblePlace): void;
  /** Where recordings that nobody could hear yet outlive the app. */
  held?: HeldOptions['store'];
  primaryArea: Rectangle;
  open(target: WindowTarget): void;
  endCall(conversationId: string): void;
  shownChanged(shown: boolean): void;
  log(line: string): void;
  timers?: Timers;
}

const mostShots = 6;
/** An hour of speech has some 60,000. */
const longestText = 500_000;
const callStartMs = 45 * secondMs;
const leastBytes = 1000;
const shotNote = 'A picture of this screen goes along. Press it to leave it out.';
const sentShotNote = 'Sent, with a picture of this screen.';
const silentNote = 'Nothing heard – say it again or type it.';
const heldNote = 'Recording kept – its words come as soon as it is heard; Send takes it along as audio.';
const deafNote = 'No speech to text is set up (Settings › Models). Type it, or Send takes it along as audio.';

/** What the person is putting together for the company. */
interface Draft {
  shots: Shot[];
  text: string;
  /** The same for each try to send it. */
  clientId: string;
  /** It got its first picture by itself. */
  autoShot: boolean;
  /** A picture that is being taken. */
  shooting?: Promise<void>;
}

const newDraft = (): Draft => ({ shots: [], text: '', clientId: randomUUID(), autoShot: false });

/** The bubble: how it looks, where it is, and what the person hands to the company with it. */
export class Bubble {
  #look: Look;
  /** The remembered place; every other look follows from it. */
  #dot: Rectangle;
  /** Where that is on its screen. */
  #area: Rectangle;
  #draft = newDraft();
  readonly #added: string[] = [];
  /** Another program may have them, or the keyboard lacks one. */
  hasKeys = false;
  #note?: string;
  #busy = false;
  #holdShot?: Shot;
  #hidden: boolean;
  #appInFront: boolean;
  /** It would lie on the app's own text, which has all that it offers. Whoever brings it out there sees it once. */
  #aside: boolean;
  #toldOfShot: boolean;
  #otherInFront = false;
  #pulling = false;
  /** Recordings that are being turned into words. */
  #heardNow = 0;
  /** Rises when words that are on their way are no longer wanted. */
  #hearing = 0;
  #call?: BubbleCall;
  /** Asked for, and not yet there. */
  #calling?: string;
  #due?: DueReminder;
  #shade?: BubbleView['shade'];
  #callTimer: unknown;
  readonly #held: HeldDictations;
  readonly #timers: Timers;

  constructor(private readonly options: BubbleOptions) {
    const { kept, frame, primaryArea, work, log } = options;
    this.#timers = options.timers ?? unrefTimers;
    const dot = kept ? dotAt(kept) : firstDot(primaryArea);
    const area = frame.workArea(dot);
    this.#dot = kept?.area ? onOtherArea(dot, kept.area, area) : clampInto(dot, area);
    this.#area = area;
    this.#appInFront = options.appInFront;
    this.#aside = options.appInFront;
    this.#hidden = kept?.hidden === true;
    this.#toldOfShot = kept?.toldOfShot === true;
    this.#look = kept?.look === 'tab' ? 'tab' : 'dot';
    Object.assign(this.#draft, kept?.draft);
    this.#held = new HeldDictations({
      hear: (recording) => work.hear(recording, { unasked: true }),
      busy: () => this.#busy,
      store: options.held,
      heard: (words) => {
        // Others may be kept still, and the note says so.
        if (words) this.#addWords(words);
        else this.#note = silentNote;
        this.#keep();
      },
      settled: (remaining) => {
        if (remaining === 0 && this.#note === heldNote) this.#note = undefined;
        if (!this.#hidden) frame.redraw();
      },
      log,
      timers: this.#timers,
    });
    this.#note = this.#keptNote;
    this.#place(this.#look);
    options.shownChanged(this.shown);
  }

  get shown(): boolean {
    return !this.#hidden;
  }

  /** It would go with the app, as text and held recordings do not. A picture that was taken unasked is no loss. */
  get holdsWork(): boolean {
    const { shots, autoShot } = this.#draft;
    const isSpoken = this.#heardNow > 0 || this.options.isRecording();
    return this.#busy || isSpoken || shots.length > (autoShot ? 1 : 0);
  }

  /** `done` right after a task was sent. */
  view(done = false): BubbleView {
    const inCall = this.#call?.title ?? (this.#calling && 'Calling…');
    const title = inCall ?? this.#due?.title;
    const company = this.options.company();
    return {
      look: this.#look,
      shots: this.#draft.shots.map(({ thumb }) => thumb),
      text: this.#draft.text,
      added: this.#added.length,
      ...(this.#note && { note: this.#note }),
      ...(done && { done }),
      ...(title && { call: { title } }),
      ...(title && !inCall && { due: true }),
      ...(company && { company }),
      ...(this.hasKeys && { hasKeys: true as const }),
      ...(this.#shade && { shade: this.#shade }),
    };
  }

  async act(action: BubbleAction): Promise<BubbleView> {
    return this.view((await this.#perform(action)) === true);
  }

  async handle(gesture: BubbleGesture): Promise<void> {
    if (gesture === 'press') {
      if (this.#hidden) this.setHidden(false);
      else {
        this.#aside = false;
        this.#place(this.#look);
      }
      return;
    }
    if (gesture !== 'pull' && !this.#pulling) return;
    if (gesture === 'park') {
      this.#pulling = false;
      this.setHidden(true);
      return;
    }
    // The next gesture may come before the answer.
    this.#pulling = true;
    const cursor = await this.options.frame.cursor();
    if (!this.#pulling) return;
    if (gesture === 'pull') {
      this.#putDot(centeredDot(cursor));
      this.#aside = false;
      this.#unhide();
      return this.#place('dot');
    }
    this.#putDot(clampInto(centeredDot(cursor), this.options.frame.workArea(cursor)));
    this.#setBounds();
    if (gesture === 'drop') this.#endPull();
  }

  setHidden(hidden: boolean): BubbleView {
    if (hidden !== this.#hidden) {
      this.#pulling = false;
      this.#hidden = hidden;
      this.#aside = false;
      this.#place(this.#look === 'tab' ? 'tab' : 'dot');
      this.options.shownChanged(!hidden);
    }
    return this.view();
  }

  /** Its work goes on: an open panel and a press that is held stay until they are done. */
  setAppInFront(inFront: boolean): void {
    if (inFront === this.#appInFront) return;
    this.#appInFront = inFront;
    // Whoever pulls it out of the window's header has just pressed there.
    this.#aside = inFront && !this.#pulling;
    if (!this.#pulling && this.#look !== 'panel') this.#place(this.#look);
  }

  /** Over another company's window, they would take it for that one's. A call and a reminder stay in sight: nothing there tells of them. */
  setOtherInFront(inFront: boolean): void {
    if (inFront === this.#otherInFront) return;
    this.#otherInFront = inFront;
    if (!this.#pulling && this.#look !== 'panel') this.#place(this.#look);
  }

  /** Another screen, or one of another size. */
  screensChanged(): void {
    if (!this.#pulling) this.#setBounds();
  }

  async toggle(): Promise<void> {
    await this.act({ act: !this.#hidden && this.#look === 'panel' ? 'close' : 'open' });
  }

  setShade(shade: BubbleView['shade']): void {
    this.#shade = shade;
    this.refresh();
  }

  refresh(): void {
    this.options.frame.redraw();
  }

  /** The live call of the window's page. */
  setCall(call: BubbleCall | null): void {
    if (call && call.conversationId === this.#calling) this.#endCalling();
    if (isDeepStrictEqual(call ?? undefined, this.#call)) return;
    this.#call = call ?? undefined;
    this.#restyle();
  }

  /** Until the person presses it or comes to the app, which says it as well. */
  setDue(due: DueReminder | undefined): void {
    if (due === this.#due) return;
    this.#due = due;
    this.#restyle();
  }

  /** The window's page has gone, and its call with it. */
  pageGone(): void {
    if (this.#pulling) this.#endPull();
    if (!this.#call && !this.#calling) return;
    this.#endCalling();
    this.#call = undefined;
    this.#restyle();
  }

  dispose(): void {
    this.#keep();
    this.#held.dispose();
    this.#endCalling();
  }

  /** True when a task was sent. */
  async #perform(action: BubbleAction): Promise<unknown> {
    const { frame } = this.options;
    switch (action.act) {
      case 'view':
        return;
      case 'open':
        return this.#open();
      case 'close':
        return this.#place('dot');
      case 'fold':
        return this.#place('tab');
      case 'unfold':
        this.#leaveEdge();
        return this.#place('dot');
      case 'menu':
        return frame.menu([
          { label: 'Open Tamsel', run: () => void this.act({ act: 'app' }) },
          {
            label: this.hasKeys ? 'Hide bubble (Ctrl+Alt+N brings it back)' : 'Hide bubble',
            run: () => void this.setHidden(true),
          },
        ]);
      case 'hide': {
        this.setHidden(true);
        return;
      }
      case 'app':
        return this.#openApp();
      case 'hangup':
        return this.#hangUp();
      case 'shot':
        return this.#takeShot();
      case 'drop':
        this.#draft.shots = this.#draft.shots.filter((_, index) => index !== action.index);
        return;
      case 'move':
        return this.#move(action);
      case 'moved':
        return this.#moved();
      case 'text':
        this.#draft.text = this.#whole(action);
        return;
      case 'hear':
        return this.#hear(action.take);
      case 'unhear':
        this.#hearing++;
        this.#note = undefined;
        return;
      case 'hold':
        return this.#hold();
      case 'quick':
        return this.#quick(action.take);
      case 'send':
        return this.#send(this.#whole(action), action.call === true);
    }
  }

  get #keptNote(): string | undefined {
    return this.#held.list.length > 0 ? heldNote : undefined;
  }

  async #open(): Promise<void> {
    this.#unhide();
    if (this.#look === 'tab') this.#leaveEdge();
    this.#note = this.#keptNote;
    const isFirst = !this.#draft.autoShot;
    this.#draft.autoShot = true;
    // Begun first, so that the panel appears only once.
    const shot = isFirst && this.#takeShot();
    this.#place('panel', true);
    await shot;
    if (isFirst) this.#tellOfShot(this.#draft, shotNote);
  }

  #openApp(): void {
    const { taskId } = this.#due ?? {};
    if (!this.#call) this.setDue(undefined);
    this.options.open(this.#call ? { conversationId: this.#call.conversationId } : taskId ? { taskId } : {});
  }

  /** Says it the first time: the small picture alone is easily missed. */
  #tellOfShot({ shots }: Draft, note: string): boolean {
    if (this.#toldOfShot || shots.length === 0) return false;
    this.#toldOfShot = true;
    this.#note = note;
    this.#keep();
    return true;
  }

  /** The one way to another look. */
  #place(wanted: Look, focus = false): void {
    const { frame } = this.options;
    const hasWords = [this.#call, this.#calling, this.#due].some(Boolean);
    const closed = wanted === 'dot' || wanted === 'call' || (wanted === 'panel' && this.#hidden);
    this.#look = closed ? (hasWords ? 'call' : 'dot') : wanted;
    this.#setBounds();
    const isInWay = this.#aside || (this.#otherInFront && !hasWords);
    const isAside = isInWay && this.#look !== 'panel' && !this.options.isRecording();
    if (this.#hidden || isAside) frame.hide();
    else frame.show(this.#look, focus);
    this.#keep();
  }

  #keep(): void {
    const { x, y } = this.#dot;
    const { text, clientId } = this.#draft;
    const look = this.#look === 'tab' ? 'tab' : 'dot';
    const told = this.#toldOfShot && { toldOfShot: true as const };
    const draft = text.trim() !== '' && { draft: { text, clientId } };
    const area = this.#area;
    attempt(() => this.options.keep({ x, y, look, area, ...(this.#hidden && { hidden: true }), ...told, ...draft }));
  }

  #setBounds(): void {
    const { frame } = this.options;
    const area = frame.workArea(middleOf(this.#dot));
    if (!isDeepStrictEqual(area, this.#area)) this.#dot = onOtherArea(this.#dot, this.#area, area);
    this.#area = area;
    frame.setBounds(placeOfLook(this.#look, this.#dot, area), this.#look);
  }

  /** Somebody has put it there. */
  #putDot(dot: Rectangle): void {
    this.#dot = dot;
    this.#area = this.options.frame.workArea(middleOf(dot));
  }

  #leaveEdge(): void {
    const { frame } = this.options;
    if (this.#look === 'tab') this.#putDot(dotBesideTab(frame.bounds, frame.workArea(frame.bounds)));
  }

  #unhide(): void {
    if (!this.#hidden) return;
    this.#hidden = false;
    this.options.shownChanged(true);
  }

  #endPull(): void {
    this.#pulling = false;
    this.#place(this.#look);
  }

  #move({ x, y }: Point): void {
    const { frame } = this.options;
    const place = resized({ x: Math.round(x), y: Math.round(y) }, this.#look);
    frame.setBounds(clampInto(place, frame.workArea(place)), this.#look);
  }

  #moved(): void {
    const { frame } = this.options;
    const place = resized(frame.bounds, this.#look);
    const area = frame.workArea(place);
    this.#putDot(this.#look === 'panel' || this.#look === 'call' ? dotOfPanel(place, area) : dotAt(place));
    this.#place(this.#look, this.#look === 'panel');
  }

  #takeShot(draft = this.#draft): Promise<void> {
    const shot = this.#addShot(draft);
    draft.shooting = Promise.all([draft.shooting, shot]).then(() => {});
    return shot;
  }

  async #addShot(draft: Draft): Promise<void> {
    if (draft.shots.length >= mostShots) {
      this.#note = `${mostShots} screenshots at most.`;
      return;
    }
    try {
      const shot = await this.options.shot(middleOf(this.#dot));
      // Several may have been under way.
      if (draft.shots.length < mostShots) draft.shots.push(shot);
    } catch (error) {
      this.#note = `No screenshot: ${said(error)}`;
    }
  }

  #addWords(words: string, draft = this.#draft): void {
    draft.text = joined(draft.text, words);
    if (draft === this.#draft) this.#added.push(words);
  }

  /** With the words that the page did not have yet as the person typed. */
  #whole({ text, added = this.#added.length }: { text: string; added?: number }): string {
    return firstChars([text, ...this.#added.slice(added)].reduce(joined), longestText);
  }

  /** Gives the recording when it is kept, for nobody could hear it. */
  async #hear(take: number, draft?: Draft): Promise<Recording | undefined> {
    const { recording, work, log } = this.options;
    const sound = recording(take);
    if (!sound || sound.bytes < leastBytes) return undefined;
    const hearing = this.#hearing;
    this.#heardNow++;
    try {
      const words = await work.hear(sound);
      if (hearing !== this.#hearing) return undefined;
      if (words) this.#addWords(words, draft);
      this.#note = words ? undefined : silentNote;
      return undefined;
    } catch (error) {
      if (hearing !== this.#hearing) return undefined;
      log(`bubble hear failed: ${said(error)}`);
      this.#held.add(sound);
      this.#note = isDeaf(error) ? deafNote : heldNote;
      return sound;
    } finally {
      this.#heardNow--;
    }
  }

  /** True when the task is there. `kept`: its recordings, when it is not the one in the panel. */
  async #send(text: string, call: boolean, draft = this.#draft, kept?: Recording[]): Promise<boolean> {
    if (this.#busy) return false;
    this.#busy = true;
    try {
      draft.text = text;
      await draft.shooting;
      const recordings = kept ?? [...this.#held.list];
      if (!draft.text.trim() && draft.shots.length === 0 && recordings.length === 0) {
        this.#note = 'Type or say what should be done.';
        return false;
      }
      const { id } = await this.options.work.addTask(draft, recordings);
      // It is there now: whatever follows, it is not made a second time.
      this.#held.sent(recordings);
      if (draft === this.#draft) this.#draft = newDraft();
      this.#keep();
      this.#note = this.#keptNote;
      if (call && id) await this.#callAbout(id);
      this.#place('dot');
      if (id) void this.#tellIfHeld(id);
      return true;
    } catch (error) {
      this.#note = `Not sent: ${said(error)}`;
      this.options.log(`bubble post failed: ${said(error)}`);
      return false;
    } finally {
      this.#busy = false;
    }
  }

  /** Whoever sees nothing of the company but the bubble would wait for it. */
  async #tellIfHeld(taskId: string): Promise<void> {
    const why = await this.options.work.whyHeld(taskId).catch(() => undefined);
    // The app says it, too.
    if (!why || this.#hidden || this.#appInFront) return;
    this.#note = `Your to-do waits: ${why}.`;
    // The closed bubble shows no notes.
    if (this.#look === 'panel') this.refresh();
    else this.#place('panel');
  }

  async #callAbout(taskId: string): Promise<void> {
    const { work, open, log } = this.options;
    try {
      const chat = await work.chatAbout(taskId);
      if (chat) return this.#startCall(chat);
      this.#note = 'The task is there, but no agent has it yet whom you could call.';
    } catch (error) {
      log(`bubble call failed: ${said(error)}`);
      this.#note = `The task is there, but the call did not start: ${said(error)}`;
    }
    open({ taskId });
  }

  #startCall(conversationId: string): void {
    this.#endCalling();
    this.#calling = conversationId;
    this.#callTimer = this.#timers.set(() => {
      this.#endCalling();
      this.#restyle();
    }, callStartMs);
    this.options.open({ conversationId, call: true });
  }

  #endCalling(): void {
    this.#timers.clear(this.#callTimer);
    this.#calling = undefined;
  }

  #hangUp(): void {
    if (!this.#call && !this.#calling) this.#due = undefined;
    const chat = this.#call?.conversationId ?? this.#calling;
    if (chat) this.options.endCall(chat);
    this.#endCalling();
    this.#call = undefined;
    this.#restyle();
  }

  /** A pill comes and goes with its call; an open panel only says so. */
  #restyle(): void {
    if (this.#look === 'dot' || this.#look === 'call') this.#place('dot');
    else if (!this.#hidden) this.options.frame.redraw();
  }

  async #hold(): Promise<void> {
    this.#holdShot = undefined;
    this.#holdShot = await this.options.shot(middleOf(this.#dot)).catch((error: unknown) => {
      this.options.log(`bubble hold shot failed: ${said(error)}`);
      return undefined;
    });
  }

  /** What was said while the bubble was held goes out by itself; what stands in the panel stays there. */
  async #quick(take: number): Promise<boolean> {
    const spoken = { ...newDraft(), shots: this.#holdShot ? [this.#holdShot] : [] };
    this.#holdShot = undefined;
    const kept = await this.#hear(take, spoken);
    // Nobody would ever learn what a sound says that nothing here can hear.
    const isHeard = spoken.text.trim() !== '' || (kept !== undefined && this.#note !== deafNote);
    if (isHeard && (await this.#send(spoken.text, false, spoken, kept ? [kept] : []))) {
      // The closed bubble shows no notes.
      if (this.#tellOfShot(spoken, sentShotNote)) this.#place('panel');
      return true;
    }
    if (!isHeard) this.#note ??= silentNote;
    const draft = this.#draft;
    draft.shots = [...draft.shots, ...spoken.shots].slice(0, mostShots);
    if (spoken.text) this.#addWords(spoken.text);
    draft.autoShot ||= spoken.shots.length > 0;
    this.#place('panel', true);
    return false;
  }
}

function joined(text: string, more: string): string {
  return [text.trim(), more.trim()].filter(Boolean).join(' ');
}

/** Until the person has set something up. */
const isDeaf = (error: unknown) => error instanceof OstrelError && error.details?.deaf === true;

const said = (error: unknown) => errorText(error) || 'error';
