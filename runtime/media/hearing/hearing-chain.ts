import { languageHint } from '../../../common/dictation/language-hint.ts';
import { OstrelError } from '../../../common/errors.ts';
import { paidUseOffError } from '../../../common/models/accounts/paid-use.ts';
import type { Hearing } from '../../../common/records/hearing.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { Way } from '../../../common/try-ways.ts';
import { NoWay, tryWays, wayError } from '../../../common/try-ways.ts';
import type { Services } from '../../services.ts';
import { systemLocale } from '../../storage/settings/system-locale.ts';
import type { MediaRouteResult } from '../making/routes/media-route.ts';
import { mediaRoute } from '../making/routes/media-route.ts';
import { boundRecording } from './bound-recording.ts';
import { unheardAtHome } from './heard-at-home.ts';
import { mayBeBilled, withDetails, worded } from './hearing-errors.ts';
import type { HearingJob, HearingOptions } from './hearing-job.ts';
import { clearPaidMark, hasPaidMark } from './paid-marks.ts';
import type { SttWayName } from './stt-ways.ts';
import { sttWays, waysAtHome } from './stt-ways.ts';
import { cliLoginWay, listenerWay } from './ways/listening-ways.ts';
import { localWay } from './ways/local-way.ts';
import { planWay } from './ways/plan-way.ts';
import { serviceWay } from './ways/service-way.ts';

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
export async function hearingChain(services: Services, file: StoredFile, options: HearingOptions): Promise<Hearing> {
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
