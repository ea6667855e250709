import { attempt } from '../../../common/attempt.ts';
import { languageHint } from '../../../common/dictation/language-hint.ts';
import { readDictationMarks } from '../../../common/dictation/read-dictation-marks.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { paidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import type { Hearing } from '../../../common/records/hearing.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { SharedWork } from '../../../common/shared-work.ts';
import { dayMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { NoWay, tryWays, type Way, wayError } from '../../../common/try-ways.ts';
import { listenOptions } from '../../models/helper-calls/listen-options.ts';
import type { Services } from '../../services.ts';
import { systemLocale } from '../../storage/settings/system-locale.ts';
import { holdersOf } from '../../sync/files/pieces/own-holders.ts';
import { readPieces } from '../../sync/files/pieces/read-pieces.ts';
import { maxWholeAudioBytes } from '../audio/decode-raw-file.ts';
import { hasVoice } from '../audio/has-voice.ts';
import { maxTextChars } from '../documents/extract-text.ts';
import { type MediaRouteResult, mediaRoute } from '../making/routes/media-route.ts';
import { boundRecording } from './bound-recording.ts';
import { mayBeBilled, noUsableText, withDetails, worded } from './hearing-errors.ts';
import type { HearingJob, HearingOptions } from './hearing-job.ts';
import { uploadExtension } from './http/upload-format.ts';
import { clearPaidMark, hasPaidMark } from './paid-marks.ts';
import { planLoginAccount } from './plan-login.ts';
import { cachedTranscript, storeTranscript, withPartialNote } from './stored-transcript.ts';
import { listenerReady, loginWay, type SttState, type SttWayName, sttState, sttWays, waysAtHome } from './stt-ways.ts';
import { cliLoginWay, listenerWay } from './ways/listening-ways.ts';
import { localWay } from './ways/local-way.ts';
import { planWay } from './ways/plan-way.ts';
import { serviceWay } from './ways/service-way.ts';

const freshMs = 5 * minuteMs;
/** A page that lost the answer asks again when its link is back, and nothing is heard or paid twice. */
const keptMs = dayMs;

/** Speech to text. A recording is heard once: its transcript is stored with the file. */
export class Transcriber {
  readonly #hearings = new SharedWork<Hearing>();
  /** Files wait for each other. A dictation waits for nothing. */
  readonly #fileQueue = new SerialQueue();

  constructor(private readonly services: Services) {}

  state(): SttState {
    return attempt(() => sttState(this.services)) ?? 'missing';
  }

  async hearFile(fileId: string, options: HearingOptions): Promise<Hearing> {
    const stored = cachedTranscript(this.services.db, fileId);
    if (stored) return shapeHearing({ text: stored }, options);
    const hear = () => hearOnce(this.services, fileId, options);
    const job = options.purpose === 'file' ? () => this.#fileQueue.run(hear) : hear;
    return shapeHearing(await this.#hearings.run(fileId, job), options);
  }

  /** Hears a dictation, whose recording is then no longer needed. */
  async transcribe({ fileId, ...options }: { fileId: string } & Omit<HearingOptions, 'purpose'>): Promise<Hearing> {
    const isAmongPeople = options.live === true && this.#isOfPeople(options.chatId);
    try {
      const hearing = await this.hearFile(fileId, { ...options, purpose: 'dictation' });
      if (!isAmongPeople) attempt(() => this.#release(fileId, keptMs));
      return hearing;
    } finally {
      // They have heard each other: nobody needs the sound, also when nothing could write it down.
      if (isAmongPeople) attempt(() => this.#release(fileId, minuteMs));
    }
  }

  /** Loads this PC's model ahead of a call. */
  async warm(): Promise<void> {
    if (!sttWays(this.services).includes('local')) return;
    await this.services.localSpeech.warmHearing().catch(() => {});
  }

  #isOfPeople(chatId = ''): boolean {
    const { chats } = this.services;
    return chats.get(chatId) !== undefined && !chats.members(chatId).some(({ kind }) => kind === 'agent');
  }

  #release(fileId: string, afterMs: number): void {
    const { files, clock } = this.services;
    const file = files.get(fileId);
    if (file && Math.abs(clock.now() - file.createdAt) <= freshMs) files.reclaim([fileId], clock.now() + afterMs);
  }
}

function shapeHearing(hearing: Hearing, { purpose, live }: HearingOptions): Hearing {
  const { text, marks } = readDictationMarks(hearing.text);
  if (purpose === 'dictation')
    return { ...hearing, text, ...(!live && marks?.uncertain && { marks: marks.uncertain }) };
  if (!text.trim()) throw noUsableText();
  const { partial, ...rest } = hearing;
  return { ...rest, text: withPartialNote(text, partial) };
}

/** Hears a recording that has no transcript yet, and stores what was heard, cleaned of secrets. */
async function hearOnce(services: Services, fileId: string, options: HearingOptions): Promise<Hearing> {
  const { db, files, secrets, log } = services;
  const stored = cachedTranscript(db, fileId);
  if (stored) return { text: stored };
  const file = files.get(fileId);
  if (!file) throw new OstrelError('not_found', 'The recording was not found. Record again.');
  if (file.size === 0) throwBadRequest('The recording is empty. Record again.');
  const known = options.purpose === 'file' ? await heardElsewhere(services, fileId) : undefined;
  if (known) {
    storeTranscript(services, fileId, { text: known });
    return { text: known };
  }
  if (await isVoiceless(services, file)) {
    log.info('recording without voice', { bytes: file.size });
    return { text: '' };
  }
  const heard = await hearingChain(services, file, options);
  const text = attempt(() => secrets.redact(heard.text)) ?? heard.text;
  // The single words would still spell what was taken out of the text.
  const { segments, words, ...withoutWords } = heard;
  const hearing = text === heard.text ? heard : { ...withoutWords, text };
  storeTranscript(services, fileId, hearing);
  return hearing;
}

async function isVoiceless({ files }: Services, { id, mime, name, size }: StoredFile): Promise<boolean> {
  if (uploadExtension(mime, name) !== 'wav' || size > maxWholeAudioBytes) return false;
  return (await files.read(id).then(hasVoice, () => undefined)) === false;
}

const noLocalModelText =
  "You chose this device's own speech model for speech to text, and none is downloaded yet. Download one (Settings › Models › Speech to text) or choose another way.";
const lockedText = 'speech to text here (routing.stt in settings.json) runs only on an account billed per use';
const modelGoneText =
  'The chosen speech-to-text model is not available. Connect its account again or choose another one (routing.stt in settings.json).';
const billedBeforeText =
  'An earlier try gave no text and may have been billed, so the recording is sent again only on request.';
const notSetUpText =
  'Speech to text is not set up yet. Download a speech model (Settings › Models) or connect an account that has one.';

/** Tries the ways in order. After a request that may have been billed, only this PC's own model is still tried. */
async function hearingChain(services: Services, file: StoredFile, options: HearingOptions): Promise<Hearing> {
  const bound = boundRecording(services, file.id, options);
  const atHome = bound.nearby === true;
  const hint = languageHint(options.language, systemLocale(services.outside.env).locale);
  const job: HearingJob = {
    ...options,
    services,
    file,
    hint,
    dictation: options.purpose === 'dictation',
    bound,
  };
  const route = mediaRoute(services, 'stt', 'stt', atHome);
  const all = sttWays(services, route);
  const names = atHome ? waysAtHome(services, all) : all;
  const makers = { plan: planWay, listener: listenerWay, login: cliLoginWay, service: serviceWay, local: localWay };
  const wasMarked = hasPaidMark(services, file.id);
  let billed = wasMarked && !!options.unasked;
  const ways = names.map((name): Way<Hearing, SttWayName> => {
    const { skip, run } = makers[name](job, route);
    return { name, run, skip: () => (billed && name !== 'local' ? 'a request may have been billed' : skip?.()) };
  });
  const movesOn = (error: unknown, way: SttWayName) => {
    billed ||= mayBeBilled(error);
    if (!billed && !wasMarked) clearPaidMark(services, file.id);
    return way !== 'local' || error instanceof OstrelError;
  };
  try {
    const { value, by, misses } = await tryWays(ways, { movesOn });
    return { ...value, by: by === 'login' ? 'listener' : by, ...(!!wayError(misses, 'plan') && { planMissed: true }) };
  } catch (error) {
    const noWay = () => (atHome && !route.off && !billed ? unheardAtHome(services) : setUpError(route, names, billed));
    const failure = error instanceof NoWay ? (lastFailure(error, billed) ?? noWay()) : error;
    throw billed ? withDetails(failure, { mayBeBilled: true }) : worded(failure);
  }
}

/** The plan is tried unasked, so its failure is no news to the person, unless it kept the other ways from being tried. */
function lastFailure({ misses }: NoWay, billed: boolean): unknown {
  return misses.findLast(({ way, error }) => error && (billed || way !== 'plan'))?.error;
}

function setUpError(route: MediaRouteResult, ways: SttWayName[], billed: boolean): OstrelError {
  const deaf = (message: string) => new OstrelError('unavailable', message, { details: { deaf: true } });
  if (route.off) return deaf('Speech to text is turned off (routing.stt in settings.json).');
  if (ways[0] === 'local') return deaf(noLocalModelText);
  if (billed) return new OstrelError('unavailable', billedBeforeText);
  if (route.locked) return paidUseOffError(lockedText, { purpose: 'transcription' });
  return deaf(route.settingUnavailable ? modelGoneText : notSetUpText);
}

/** For a recording that stays at home, where nothing can hear it. `elsewhere`: what would, if the person lets it. */
function unheardAtHome(services: Services): OstrelError {
  const elsewhere = hearerElsewhere(services);
  const text =
    'This recording is for an agent that works at home, and no model at home can hear it. Download a speech model or choose who hears recordings: Settings › Models › Speech to text.';
  return new OstrelError('unavailable', text, { details: { setup: true, ...(elsewhere && { elsewhere }) } });
}

function hearerElsewhere(services: Services): string | undefined {
  const route = mediaRoute(services, 'stt');
  const names: Record<SttWayName, () => string | undefined> = {
    plan: () => planLoginAccount(services) && 'ChatGPT',
    listener: () => (listenerReady(services) ? listenOptions(services).models[0]?.name : undefined),
    login: () => loginWay(services, route)?.login.source,
    service: () => route.choice && services.accounts.get(route.choice.accountId)?.label,
    local: () => undefined,
  };
  return sttWays(services, route)
    .map((way) => names[way]())
    .find(Boolean);
}

const waitMs = 5 * secondMs;
const most = 4 * maxTextChars;

/** The transcript that another of the person's PCs has already: no recording is paid for on each of them. */
async function heardElsewhere(services: Services, fileId: string): Promise<string | undefined> {
  let heard: string | undefined;
  const ways = holdersOf(services, { op: 'words', id: fileId }, { most }).map((holder) => ({
    name: holder.name,
    run: async () => {
      const pieces: Buffer[] = [];
      for await (const bytes of readPieces(holder)) pieces.push(bytes);
      heard = Buffer.concat(pieces).toString('utf8');
    },
  }));
  if (ways.length > 0)
    await waitAtMost(
      waitMs,
      tryWays(ways).catch(() => undefined),
    );
  return heard || undefined;
}
