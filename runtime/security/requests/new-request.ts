import { attempt } from '../../../common/attempt.ts';
import { dropUndefined, eachField } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import { originScheduleId } from '../../../common/origin.ts';
import { maxRequestSummary, type RequestPlace } from '../../../common/records/security-request.ts';
import { describeSchedule } from '../../../common/schedules/schedule-for-agents.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { permissionLabels } from '../../../common/security/security-settings.ts';
import { countOf, firstChars, lastChars } from '../../../common/text/cut-text.ts';
import { foldBlankLines } from '../../../common/text/fold-long.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import { visibleLine, visibleText } from '../../../common/text/visible-text.ts';
import { normalizeHost, urlHost } from '../../../common/web-hosts.ts';
import { openMailboxChat } from '../../org/chats/open-mailbox-chat.ts';
import { keptWebsites } from '../../pane/window-websites.ts';
import type { Services } from '../../services.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';
import type { ColleagueTurnNeeds } from '../../visibility/colleague-turn.ts';
import { colleaguesBehind, colleagueView, crowdNames } from '../../visibility/colleague-turn.ts';
import { isAskedEachTime, mayAllowForGood } from '../gate/colleague-rights.ts';
import { agentName } from '../gate/gate-names.ts';
import type { GateRequest } from '../gate/gate-request.ts';
import { learnedText } from '../gate/others-addresses.ts';
import { madeUpText } from '../gate/owners-turn.ts';
import { startsPrograms } from '../programs.ts';
import { stepFingerprint } from '../step-fingerprint.ts';
import type { JudgedNeed, SecurityRequest } from './pending-requests.ts';
import { noSeries, requestPlace, type Series, seriesOf } from './request-place.ts';
import { runPlace } from './run-places.ts';
import { isSiteMet } from './sites-met.ts';

export type NewRequestNeeds = ColleagueTurnNeeds & Pick<Services, 'paths' | 'outside' | 'apps'>;

/** More than the longest command. */
const maxText = 48_000;

export interface AskedNeed {
  need: GateRequest;
  place?: RequestPlace;
  series: Series;
  /** The late answers that would cover it, and what each settles for the turn in which it is found. */
  late: LateAnswer[];
}

interface LateAnswer {
  fingerprint: string;
  settles: string[];
}

/** Of a step that acts, one answer is for that step alone, whatever else it needs. */
export function askedNeeds(
  services: NewRequestNeeds,
  needs: readonly GateRequest[],
  isAllowed: (series: string) => boolean,
): AskedNeed[] {
  const { workspace } = services.paths;
  const places = { workspace, home: services.outside.home };
  const series = needs.map((need) => (mayFollow(services, need) ? seriesOf(need, places, isAllowed) : noSeries));
  const isErrand = series.every(({ settles }) => settles.length > 0);
  return needs.map((need, at) => {
    const one = { need, place: requestPlace(need, workspace), series: series[at] ?? noSeries };
    return isErrand
      ? ofErrand(services, one)
      : { ...one, series: noSeries, late: [{ fingerprint: need.fingerprint, settles: [] }] };
  });
}

/** Steps of one series share a question and a late answer, as long as they are for the same people in the same place. */
function ofErrand(services: NewRequestNeeds, one: Omit<AskedNeed, 'late'>): AskedNeed {
  const { need, series } = one;
  const { settles, settledBy } = series;
  const { lost } = need.names ?? {};
  const from = {
    ...whereFrom(services, need),
    for: colleaguesBehind(services, need.runId ?? ''),
    // A late answer is for the files as they were, too.
    ...(lost?.length && { lost }),
  };
  const fingerprintOf = (key = '') => stepFingerprint(`series ${key}`, from);
  const late = settledBy.map((key) => ({
    fingerprint: fingerprintOf(key),
    // Never what is wider than the question was.
    settles: settles.includes(key) ? settles.slice(settles.indexOf(key)) : [key],
  }));
  return { ...one, need: { ...need, fingerprint: fingerprintOf(settles[0]) }, late };
}

/**
 * Whether one answer may settle more such steps: never what these people are asked about each time, nor those in a program
 * that runs what is entered there.
 */
function mayFollow(
  services: NewRequestNeeds,
  { series, about, matter, runId, capability, app = '' }: GateRequest,
): boolean {
  if (!(matter || (series && !about)) || !runId || startsPrograms(app)) return false;
  const people = colleagueView(services, runId)?.standing;
  return !people || !isAskedEachTime(capability, people);
}

/** The chat and the task that a step belongs to. */
export function whereFrom(services: NewRequestNeeds, request: GateRequest): Pick<GateRequest, 'chatId' | 'taskId'> {
  const { agentId, chatId, taskId, runId } = request;
  if (chatId || taskId || !runId) return { chatId, taskId };
  const run = attempt(() => services.runs.get(runId));
  if (run?.agentId !== agentId) return {};
  // An agent of another PC has its chats there.
  const isPlaced = run.conversationId || run.taskId || !services.agents.get(agentId);
  const view = isPlaced ? undefined : colleagueView(services, runId);
  return { chatId: view?.isMail ? openMailboxChat(services, view) : run.conversationId, taskId: run.taskId };
}

/** All of a request but its first need and its place, and what is noted of it while it waits. */
type Asked = Omit<
  SecurityRequest,
  keyof JudgedNeed | 'chatId' | 'taskId' | 'todoId' | 'askedBy' | 'isChanged' | 'answeredBy' | 'whyEnded' | 'said'
>;

export function newRequest(
  services: ColleagueTurnNeeds &
    Pick<Services, 'clock' | 'paths' | 'host' | 'outside' | 'security' | 'sideTabs' | 'apps'>,
  asked: [AskedNeed, ...AskedNeed[]],
  bySecure: boolean,
): SecurityRequest {
  const [{ need, series }] = asked;
  const { agentId, runId, given } = need;
  const view = colleagueView(services, runId);
  const at = services.clock.now();
  const [first = { capability: need.capability }, ...more] = withoutRepeats(asked);
  const fingerprints = [...new Set(asked.map((one) => one.need.fingerprint))];
  const command = asked.find((one) => one.need.capability === 'commands')?.need;
  const runs = command?.cwd !== undefined && command.given ? runPlace(command.given, command.cwd) : undefined;
  // The same command in the same folder is the owner's errand still.
  const mayRepeat = !view && runs !== undefined && asked.every((one) => one.need.capability === 'commands');
  const aboutsOf = ({ need: { about, opens, site = '' } }: AskedNeed) => [
    about,
    ...(opens ? [!opens.isLink && madeUpText, learnedText(normalizeHost(site) || 'Whoever gets it', opens.tells)] : []),
  ];
  // A long path could have its end where the question is cut. Of a command, the text has all.
  const wanted = visibleText(need.wish ?? need.summary);
  const isCut = wanted.length > maxRequestSummary && need.capability !== 'commands';
  const abouts = [...new Set([isCut && wanted, ...asked.flatMap(aboutsOf)])];
  const summary = visibleLine(services.security.redact(need.summary), maxRequestSummary);
  const shown = eachField<Asked>({
    id: newId('apr', at),
    agentId,
    agentName: agentName(services, need),
    at,
    more: more.length > 0 ? more : undefined,
    series: mayRepeat || (series.settles.length > 0 && need.opens?.isLink !== false) || undefined,
    untilMore: asked.some(({ need }) => need.opens) || undefined,
    forPeople: view?.names,
    forAll: view && crowdNames(services, view.people),
    onceOnly: asked.some((one) => isOnceOnly(one.need, view?.standing)) || undefined,
    unpaid:
      (services.security.current().mode !== 'trust' && asked.some(({ need }) => need.tool !== undefined)) || undefined,
    summary: summary || permissionLabels[need.capability],
    wish: need.wish && visibleLine(services.security.redact(need.wish), maxRequestSummary),
    again: isSiteMet(services, asked[0].place, { agentId, people: view?.crowd ?? [] }) || undefined,
    ownTab: (!view && !need.wish && hasOpen(services, asked[0].place)) || undefined,
    schedule: repeatsBy(services, runId),
    text: shownText(services.security.redact(presentTexts([...abouts, given]).join('\n\n'))) || undefined,
    pictures: need.pictures,
    fingerprint: fingerprintOf(asked),
    fingerprints: fingerprints.length > 1 ? fingerprints : undefined,
    bySecure: bySecure || undefined,
    runs,
  });
  return dropUndefined<SecurityRequest>({ ...first, ...shown, ...whereFrom(services, need) });
}

export function fingerprintOf(asked: readonly AskedNeed[]): string {
  return [...new Set(asked.map((one) => one.need.fingerprint))].join(' ');
}

/** Whether the person has the site open in this PC's window. */
function hasOpen({ sideTabs, host }: Pick<Services, 'host' | 'sideTabs'>, place: RequestPlace | undefined): boolean {
  if (place?.kind !== 'site' || !host.sideView) return false;
  return keptWebsites(sideTabs.layout() ?? {}).some(
    ({ url, by }) => !by && normalizeHost(urlHost(url)) === place.value,
  );
}

/** The rhythm of a turn that comes by itself again and again, such as "daily at 08:00". */
function repeatsBy({ runs, db }: Pick<Services, 'db' | 'runs'>, runId = ''): string | undefined {
  const scheduleId = originScheduleId(attempt(() => runs.get(runId))?.origin);
  const spec = scheduleId && new ScheduleStore(db).get(scheduleId)?.spec;
  return spec && !isOnceSpec(spec) ? describeSchedule(spec) : undefined;
}

/** Whether the verdict on a step goes by this fact: a step that waits is judged again when the settings change. */
const isJudged: Record<keyof NonNullable<JudgedNeed['step']>, boolean> = {
  path: true,
  isFolder: false,
  isDeep: false,
  app: true,
  window: false,
  lists: false,
  site: true,
  address: true,
  web: true,
  connector: true,
  unsure: true,
  tool: true,
  ofOwner: true,
  follows: true,
  elsewhere: true,
  mailbox: true,
  login: true,
  eachTime: true,
  hearer: true,
  hands: false,
  matter: false,
  replyTo: true,
  runId: true,
};
const judgedFacts = (Object.keys(isJudged) as (keyof typeof isJudged)[]).filter((name) => isJudged[name]);

/** A step may touch many files in one folder, which is opened or closed as a whole: the person reads of it once. */
function withoutRepeats(asked: AskedNeed[]) {
  const needs = asked.map(({ need, place, series }): JudgedNeed => {
    const step: JudgedNeed['step'] = dropUndefined(Object.fromEntries(judgedFacts.map((name) => [name, need[name]])));
    return eachField({
      capability: need.capability,
      place,
      below: series.below,
      file: series.file,
      tool: need.tool?.name,
      step,
    });
  });
  const keyOf = ({ capability, file, place, step }: (typeof needs)[number]) =>
    JSON.stringify([capability, file ?? place ?? step]);
  return [...new Map(needs.map((need) => [keyOf(need), need])).values()];
}

/** What is allowed for good among these people is kept for them alone, and a connected app is opened for all. */
function isOnceOnly(need: GateRequest, people: readonly string[] | undefined): boolean {
  const { mailbox, connector, eachTime = false, unsure = false } = need;
  if (!people || eachTime || unsure) return eachTime || unsure;
  return mailbox !== undefined || connector !== undefined || !mayAllowForGood(need, people);
}

/** That something is missing stands first, where it cannot be overlooked, and again where it is missing. */
function shownText(given: string): string {
  const missing = given.length - maxText;
  if (missing <= 0) return foldBlankLines(visibleText(given)).trim();
  const gap = `${countOf(missing, 'character')} in the middle are missing`;
  const [start, end] = [firstChars(given, maxText / 2), lastChars(given, maxText / 2)].map(visibleText);
  return foldBlankLines(`[Too long to be shown whole: ${gap}]\n${start}\n[Here ${gap}]\n${end}`).trim();
}
