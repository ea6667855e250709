import { isAbsolute } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { clamp } from '../../../common/clamp.ts';
import type { Badge } from '../../../common/desktop/host-adapter.ts';
import { keyringTexts } from '../../../common/desktop/keyring-texts.ts';
import type { HostOperation, HostRequest, RuntimeOperation } from '../../../common/desktop/port-messages.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Clock } from '../../../common/time/clock.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { DesktopServices, Keyring, Power } from '../../platform/services.ts';
import type { Shell } from '../../platform/shell.ts';
import { outsideAddress } from '../../window/where-to.ts';
import { HostNotices, type NoticeWindow } from './host-notices.ts';

const maxPathChars = 4_096;
const maxHolds = 32;
const { noStorage } = keyringTexts;

type Work = (args: JsonObject) => Promise<unknown>;
type Operations = Partial<Record<HostOperation, Work | undefined>>;

/** What the operations are done with. Without an optional part, its operations are refused. */
export interface OperationParts {
  services: Pick<
    DesktopServices,
    'keyring' | 'opener' | 'power' | 'idleSeconds' | 'memory' | 'notices' | 'badge' | 'beep'
  >;
  window: NoticeWindow;
  /** Nothing where this PC has no other one. */
  company?(): string | undefined;
  /** Beside the system's badge, for the tray and the window's title. */
  onBadge(badge: Badge): void;
  /** A reminder's time has come. */
  onDue?(due: { title: string; taskId?: string }): void;
  capture?: {
    screenshot(wanted: { target: JsonObject; format: 'jpeg' | 'png'; maxEdge?: number }): Promise<unknown>;
    displays(): Promise<unknown>;
  };
  /** Each checks the request itself. */
  media?: Partial<Record<'analyze' | 'audio' | 'image' | 'preview', Work>>;
  printPdf?(html: string): Promise<Uint8Array>;
  wantAgentWindow?: Shell['wantAgentWindow'];
  companies?: { open: Work; remove: Work };
  updates?: { apply(): Promise<unknown>; install?(installer: string): Promise<unknown> };
  repair?: {
    fresh?(dataSchema?: number): Promise<void>;
    bringBack?(appSchema: number): Promise<void>;
    relaunch?(): Promise<void>;
    downloads?(): Promise<string>;
  };
  /** The websites in the window, for agents and other devices. Each checks the request itself. */
  websites?: { call?: Work; cast?: Work; input?: Work; nav?: Work; relieve(): Promise<number> };
  clock?: Clock;
  timers?: Timers;
}

const maxBadge = 99_999;
const ok = { ok: true };

const noMedia = 'is not available in this build of the app.';
const noSideBrowser = 'The side browser is not available in this window.';
const noMemory = 'Memory readings are not available in this window.';

/** What a desktop without the part for an operation says. */
const missing: Record<string, string> = {
  idleSeconds: 'The time since the last input is not known on this system.',
  keepAwake: 'This system cannot be kept awake.',
  screenshot: 'The screen could not be captured.',
  displays: 'The screens are not known here.',
  'memory.info': noMemory,
  'memory.relieve': noMemory,
  'media.analyze': 'Video frames are not available in this build of the app.',
  'media.audio': `Decoding recordings ${noMedia}`,
  'media.image': `Preparing images ${noMedia}`,
  'media.preview': 'Video previews are not available in this build of the app.',
  'pdf.print': 'PDFs are not available in this build of the app.',
  sideBrowser: noSideBrowser,
  sideCast: noSideBrowser,
  sideInput: noSideBrowser,
  sideNav: noSideBrowser,
  'company.open': 'Other companies open only in the desktop app.',
  'company.remove': 'Companies are removed only in the desktop app.',
  'app.install': 'This app cannot install a build here.',
  'app.update': 'This app cannot update itself here.',
  'repair.fresh': 'Starting fresh is not available here.',
  'repair.bringBack': 'Bringing back old data is not available here.',
  'repair.relaunch': 'Opening Tamsel again is not available here.',
  'repair.downloads': 'Downloads is not available here.',
  'runtime.restart': 'The runtime host answers this request.',
  'runtime.booting': 'The runtime host answers this request.',
  'runtime.waiting': 'The runtime host answers this request.',
};

/** What the runtime asks of the desktop, which alone has a keyring, a screen and a person before it. */
export class HostOperations {
  readonly #awake: AwakeHolds;
  readonly #operations: Readonly<Record<string, Work | undefined>>;

  constructor(parts: OperationParts) {
    this.#awake = new AwakeHolds(parts.services.power);
    this.#operations = {
      ...storageOperations(parts),
      ...this.#awakeOperations(parts),
      ...personOperations(parts),
      ...screenOperations(parts),
      ...mediaOperations(parts),
      ...appOperations(parts),
    } satisfies Record<Exclude<HostOperation, RuntimeOperation>, Work | undefined>;
  }

  /** The operations that this desktop has. */
  offers(): string[] {
    return Object.keys(this.#operations).filter((op) => this.#operations[op]);
  }

  async handle({ op, args }: HostRequest): Promise<unknown> {
    const work = Object.hasOwn(this.#operations, op) ? this.#operations[op] : undefined;
    if (work) return work(args);
    return Object.hasOwn(missing, op)
      ? throwUnavailable(missing[op] ?? '')
      : throwBadRequest('Unknown host operation.');
  }

  /** The runtime that wanted the PC awake is gone. */
  releaseAll(): void {
    this.#awake.releaseAll();
  }

  #awakeOperations({ services }: OperationParts) {
    return {
      keepAwake:
        services.power.keepAwake && (async ({ reason = '' }) => ({ id: this.#awake.hold(shortText(reason, 200)) })),
      releaseAwake: async ({ id }) => {
        this.#awake.release(wholeNumber(id) ?? throwBadRequest('Invalid id.'));
        return ok;
      },
    } satisfies Operations;
  }
}

function storageOperations({ services }: OperationParts) {
  const storage = new SecretStorage(services.keyring);
  return {
    'storage.ready': async () => {
      const reason = await storage.problem();
      return reason ? { available: false, reason } : { available: true };
    },
    encrypt: async ({ plain }) => ({ cipher: await storage.encrypt(plain) }),
    decrypt: async ({ cipher }) => ({ plain: await storage.decrypt(cipher) }),
  } satisfies Operations;
}

function personOperations(parts: OperationParts) {
  const { services, window, company, onBadge, onDue, clock, timers } = parts;
  const notices = new HostNotices({ services, window, company, clock, timers });
  return {
    notify: async (args) => {
      const { title, body = '', tag, silent, due, taskId } = args;
      const notice = { title: shortText(title, 120), body: shortText(body, 400), silent: silent === true };
      if (due === true) onDue?.({ title: notice.title, ...(typeof taskId === 'string' && { taskId }) });
      return notices.show(notice, typeof tag === 'string' ? firstChars(tag, 120) : undefined, args);
    },
    openExternal: async ({ url }) => {
      const address = outsideAddress(url);
      if (!address) throw new OstrelError('forbidden', 'Only web and mail links can be opened.');
      await services.opener.link(address);
      return ok;
    },
    openPath: async ({ path, reveal }) => {
      await services.opener
        .path(absolutePath(path, 'Invalid path.'), reveal === true)
        .catch(() => throwUnavailable('The file could not be opened.'));
      return ok;
    },
    idleSeconds:
      services.idleSeconds &&
      (async () => ({ seconds: Math.max(0, Math.floor((await services.idleSeconds?.()) ?? 0)) })),
    setBadge: async ({ count, atQuit }) => {
      const shown = typeof count === 'number' && count > 0 ? clamp(Math.floor(count), 0, maxBadge) : 0;
      attempt(() => services.badge?.set(shown));
      onBadge({ count: shown, ...(typeof atQuit === 'string' && { atQuit: shortText(atQuit, 120) }) });
      return ok;
    },
  } satisfies Operations;
}

function screenOperations({ capture, wantAgentWindow, websites, services: { memory } }: OperationParts) {
  return {
    displays: capture && (async () => ({ displays: await capture.displays() })),
    screenshot:
      capture &&
      (async ({ target, format, maxEdge }) => {
        const edge = maxEdge === undefined ? undefined : wholeNumber(maxEdge);
        if (maxEdge !== undefined && (edge === undefined || edge < 320 || edge > 2_400)) {
          throwBadRequest('Invalid image size.');
        }
        return capture.screenshot({
          target: captureTarget(target),
          format: format === 'jpeg' ? 'jpeg' : 'png',
          maxEdge: edge,
        });
      }),
    'agentWindow.want':
      wantAgentWindow &&
      (async ({ profile, wanted }) => {
        await wantAgentWindow(absolutePath(profile, 'Invalid profile.'), wanted === true);
        return ok;
      }),
    'memory.info': memory && (() => memory()),
    'memory.relieve': memory && (async () => ({ tabs: (await websites?.relieve()) ?? 0 })),
    sideBrowser: websites?.call,
    sideCast: websites?.cast,
    sideInput: websites?.input,
    sideNav: websites?.nav,
  } satisfies Operations;
}

function mediaOperations({ media, printPdf }: OperationParts) {
  return {
    'media.analyze': media?.analyze?.bind(media),
    'media.audio': media?.audio?.bind(media),
    'media.image': media?.image?.bind(media),
    'media.preview': media?.preview?.bind(media),
    'pdf.print':
      printPdf &&
      (async ({ html }) => ({
        data: await printPdf(typeof html === 'string' ? html : throwBadRequest('Invalid html.')),
      })),
  } satisfies Operations;
}

function appOperations({ companies, updates, repair, timers }: OperationParts) {
  const fresh = repair?.fresh?.bind(repair);
  const bringBack = repair?.bringBack?.bind(repair);
  const relaunch = repair?.relaunch?.bind(repair);
  const downloads = repair?.downloads?.bind(repair);
  const install = updates?.install?.bind(updates);
  return {
    'company.open': companies?.open.bind(companies),
    'company.remove': companies?.remove.bind(companies),
    'app.update': updates && (() => updates.apply()),
    'app.install':
      install &&
      (async ({ installer }) => {
        const path = absolutePath(installer, 'Invalid installer path.');
        // The answer leaves first: the installer ends the runtime.
        const begin = () => void install(path).catch(() => {});
        if (timers) timers.set(begin, 0);
        else setTimeout(begin, 0);
        return ok;
      }),
    'repair.fresh': fresh && (async ({ schema }) => fresh(wholeNumber(schema)).then(() => ok)),
    'repair.bringBack':
      bringBack &&
      (async ({ appSchema }) => {
        await bringBack(wholeNumber(appSchema) ?? throwUnavailable(missing['repair.bringBack'] ?? ''));
        return ok;
      }),
    'repair.relaunch': relaunch && (async () => relaunch().then(() => ok)),
    'repair.downloads': downloads && (async () => ({ path: await downloads() })),
  } satisfies Operations;
}

function shortText(value: unknown, max: number): string {
  return typeof value === 'string' && value.length <= max ? value : throwBadRequest('Invalid text.');
}

function wholeNumber(value: unknown): number | undefined {
  return Number.isSafeInteger(value) ? (value as number) : undefined;
}

function absolutePath(value: unknown, refusal: string): string {
  const fits = typeof value === 'string' && value.length <= maxPathChars && !value.includes('\0') && isAbsolute(value);
  return fits ? value : throwBadRequest(refusal);
}

/** The app's window, one display, or all of them. */
function captureTarget(value: unknown): JsonObject {
  const { window, display } = isPlainObject(value) ? value : {};
  if (window === 'app') return { window };
  if (display === undefined || display === 'all' || wholeNumber(display) !== undefined) return { display };
  return throwBadRequest('Invalid display.');
}

/** The runtime's wishes that this PC doesn't sleep. */
class AwakeHolds {
  readonly #holds = new Map<number, () => void>();
  #lastId = 0;

  constructor(private readonly power: Power) {}

  hold(reason: string): number {
    if (this.#holds.size >= maxHolds) throw new OstrelError('conflict', 'Too many keep-awake requests are active.');
    const release = this.power.keepAwake?.(reason);
    const id = ++this.#lastId;
    if (release) this.#holds.set(id, release);
    return id;
  }

  release(id: number): void {
    const release = this.#holds.get(id);
    this.#holds.delete(id);
    attempt(() => release?.());
  }

  releaseAll(): void {
    for (const id of [...this.#holds.keys()]) this.release(id);
  }
}

/** Seals the company's secrets with what the system's keyring keeps. Without a keyring it refuses. */
class SecretStorage {
  constructor(private readonly keyring: Keyring | undefined) {}

  /** Why nothing can be kept safely now. */
  async problem(): Promise<string | undefined> {
    return this.keyring ? this.keyring.problem().catch(() => noStorage) : noStorage;
  }

  async encrypt(plain: unknown): Promise<Uint8Array> {
    if (typeof plain !== 'string' || plain.length > mebibyte) return throwBadRequest('Invalid secret.');
    return (await this.#ready()).encrypt(plain);
  }

  async decrypt(sealed: unknown): Promise<string> {
    if (!(sealed instanceof Uint8Array) || sealed.length === 0 || sealed.length > 2 * mebibyte) {
      return throwBadRequest('Invalid secret.');
    }
    const keyring = await this.#ready();
    return keyring.decrypt(sealed).catch((cause) => {
      throw new OstrelError('unavailable', 'A stored secret could not be decrypted on this system.', { cause });
    });
  }

  async #ready(): Promise<Keyring> {
    const problem = await this.problem();
    return this.keyring && !problem ? this.keyring : throwUnavailable(problem ?? noStorage);
  }
}
