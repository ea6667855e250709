import { canonicalJson } from '../../../common/canonical-json.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import {
  choiceLabel,
  extentOf,
  isForGood,
  isNo,
  isOpenTo,
  type RequestChoice,
  type RequestPlace,
} from '../../../common/records/security-request.ts';
import { type CallerScope, isOwnWindowOrDevice } from '../../../common/rpc.ts';
import type { GateCapability, SecuritySettings } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import { capitalized, cutText } from '../../../common/text/cut-text.ts';
import { joined } from '../../../common/text/wording.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callingDeviceId, callingPersonId } from '../../visibility/caller.ts';
import { asCrowd } from '../../visibility/colleague-ids.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { personName } from '../../visibility/member-names.ts';
import { withChangeAuthor } from '../changes/change-author.ts';
import { gateNames } from '../gate/gate-names.ts';
import type { ToolPass } from '../gate/gate-request.ts';
import { answerWakeNote, settingsWakeNote } from '../gate/gate-texts.ts';
import type { Crowd } from '../lasting-grants/grant-kinds.ts';
import { allowedFor, allowFor, allowLogin, keepGrant } from '../lasting-grants/lasting-grants.ts';
import { refuseOldKey } from '../start-address.ts';
import { notingOpened } from './opened-by-answer.ts';
import type { JudgedNeed, PendingRequests, SecurityRequest } from './pending-requests.ts';
import { closeRequestTodo } from './request-todo.ts';
import { noteAddressMet, noteSiteMet } from './sites-met.ts';
import { postAllowedLine, postBlockedLine, wakeAsker } from './tell-outcome.ts';

const maxSaid = 2000;

type Needs = Pick<
  Services,
  | 'clock'
  | 'log'
  | 'db'
  | 'kv'
  | 'settings'
  | 'numbers'
  | 'pcs'
  | 'security'
  | 'agents'
  | 'wakes'
  | 'runs'
  | 'chats'
  | 'tasks'
  | 'people'
>;

/** The person's answer. When the settings cannot be saved, the request goes on waiting. */
export function answerRequest(
  services: Needs,
  pending: PendingRequests,
  id: string,
  given: RequestChoice,
  { whyNot, said }: { whyNot?: string; said?: string } = {},
): SecurityRequest {
  const request = pending.get(id);
  if (!request) throw new OstrelError('not_found', 'This request is no longer waiting.', { details: { id } });
  if (!isOpenTo(request, given)) throwBadRequest(`This request names no ${given}.`);
  const choice = isNo(given) ? 'decline' : given;
  const needs = [request, ...(request.more ?? [])];
  notingOpened(services, { todoId: request.todoId, matter: matterOf(services, request, given) }, () => {
    leaves[given](services, request);

    // Together, or a crash would leave a request answered whose agent never hears of it.
    services.db.tx(() => {
      request.whyEnded = whyNot;
      request.said = said && cutText(services.security.redact(said), maxSaid);
      request.answeredBy = answerer(services);
      const waited = pending.settle(id, choice)?.waited;
      const names = gateNames(services, request.answeredBy);
      const crowd = crowdOf(services, request);
      const logins = needs.flatMap(({ step }) => step?.login ?? []);
      const free = choice === 'free' ? toolsOf(request) : [];
      if (choice !== 'decline') for (const login of logins) allowLogin(services, login, choice, crowd);
      const askers = crowd ?? { agentId: request.agentId, people: [] };
      if (choice !== 'decline') for (const { place } of needs) noteSiteMet(services, place, askers);
      if (choice !== 'decline' && !crowd)
        for (const { step } of needs) noteAddressMet(services, step?.address, request.agentId);
      const isUsed = waited && extentOf(choice)?.isForOne;
      if (choice !== 'decline' && !isUsed && logins.length + free.length < needs.length) pending.grant(request, choice);
      const answer = joined(': ', [choiceLabel(request, given), request.said]);
      closeRequestTodo(services, request, choice, whyNot ? capitalized(whyNot) : answer);
      if (choice === 'decline')
        postBlockedLine(
          services,
          request,
          whyNot ?? `${names.person} ${given === 'spends' ? 'said that it can cost money' : 'declined it'}`,
        );
      else postAllowedLine(services, request, choice);
      if (!waited && !whyNot) wakeAsker(services, request, answerWakeNote(names, request, choice), 'answer');
    });
  });
  return request;
}

function answerer({ pcs }: Pick<Services, 'pcs'>): string {
  const device = pcs.store.get(callingDeviceId() ?? '');
  return callingPersonId() ?? (device && pcs.whoAt(device)) ?? pcs.person();
}

/** Alike for two answers that open the same. */
function matterOf(services: Needs, request: SecurityRequest, given: RequestChoice): string {
  const needs = [request, ...(request.more ?? [])];
  const logins = needs.flatMap(({ step }) => step?.login ?? []);
  const opened: Record<RequestChoice, () => unknown> = {
    once: () => request.id,
    decline: () => request.id,
    free: () => toolsOf(request),
    spends: () => toolsOf(request),
    setting: () => needs.map(({ capability }) => capability),
    place: () => needs.map(({ capability, place, step }) => [capability, place, step?.connector, step?.hearer]),
  };
  return canonicalJson([given, crowdOf(services, request), logins, opened[given]()]);
}

/** Nobody is asked any more what an agent may do for somebody who has left. */
export function endQuestionsFor(services: Needs, pending: PendingRequests, personId: string): void {
  const theirs = pending.list().filter((request) => crowdOf(services, request)?.people.includes(personId));
  endQuestions(services, pending, theirs, `${services.people.nameOf(personId)} has no access any more`);
}

/** On a member's PC: what an agent of the company wanted to do there, once it works elsewhere. */
export function endQuestionsOfGone(services: Needs, pending: PendingRequests, agentId: string): void {
  if (!services.agents.get(agentId)?.ofCompany || !services.pcs.agentElsewhere(agentId)) return;
  const asked = pending.list().filter((request) => request.agentId === agentId);
  endQuestions(services, pending, asked, 'it no longer works on this PC');
}

function endQuestions(
  services: Needs,
  pending: PendingRequests,
  requests: readonly SecurityRequest[],
  reason: string,
): void {
  for (const { id } of requests)
    guarded(services.log, 'a question that has ended stays', () =>
      answerRequest(services, pending, id, 'decline', { whyNot: reason }),
    );
}

/** Lets go of the requests that the settings allow now, with one wake for each agent, chat and task. */
export function releaseOpened(
  services: Pick<
    Services,
    'log' | 'db' | 'settings' | 'pcs' | 'security' | 'agents' | 'people' | 'wakes' | 'runs' | 'tasks'
  >,
  pending: PendingRequests,
): void {
  const { security, db } = services;
  const opened = pending
    .list()
    .filter(({ agentId, more = [], ...first }) =>
      [first, ...more].every(
        ({ capability, step }) =>
          step && security.check({ ...step, runId: step.runId, agentId, capability }) === 'open',
      ),
    );
  if (opened.length === 0) return;
  const byTrust = security.current().mode === 'trust';
  db.tx(() => {
    const unheard = new Map<string, [SecurityRequest, ...SecurityRequest[]]>();
    for (const request of opened) {
      const waited = pending.settle(request.id, 'opened')?.waited;
      closeRequestTodo(services, request, 'setting', byTrust ? 'Trust AI allows it' : 'Settings allow it now');
      if (waited) continue;
      const key = JSON.stringify([request.agentId, request.chatId, request.taskId]);
      const group = unheard.get(key);
      unheard.set(key, group ? [...group, request] : [request]);
    }
    for (const group of unheard.values()) {
      wakeAsker(services, group[0], settingsWakeNote(gateNames(services), group, byTrust), 'settings');
    }
  });
}

/** The answer that a caller may give to a security request. A colleague allows one step, never a setting. */
export function answerOption(
  services: Pick<Services, 'host'>,
  scope: CallerScope | undefined,
  choice: RequestChoice,
): RequestChoice {
  if (isForGood(choice)) refuseOldKey(services, scope);
  if (scope?.kind === 'device' && !scope.secure && isForGood(choice)) {
    const text = 'Open the HTTPS address to allow this always; over plain LAN http you allow it once or decline it.';
    throw new OstrelError('forbidden', text, { details: { needsSecure: true } });
  }
  if (!scope || isOwnWindowOrDevice(scope)) return choice;
  if (scope.kind === 'person') return choice === 'decline' ? choice : 'once';
  return refuseAnswer();
}

/** Exports, and whoever is to speak as the person: asked each time, in every mode. */
export function givesSecretsAway({ more = [], ...first }: SecurityRequest): boolean {
  return [first, ...more].some(({ capability, step }) => capability === 'accounts' && step?.eachTime);
}

export function refuseAnswer(): never {
  throw new OstrelError('forbidden', 'A security request is answered by the person themselves.');
}

/** Nobody allows what they ordered themselves. */
export function refuseOwnQuestion(
  services: Pick<Services, 'runs'>,
  request: SecurityRequest | undefined,
  by?: string,
): void {
  if (by && request && crowdOf(services, request)?.people.includes(by)) refuseAnswer();
}

/** For whom the step's turn works, when that is not the owner. */
function crowdOf(services: Pick<Services, 'runs'>, { agentId, step }: SecurityRequest): Crowd | undefined {
  const people = asCrowd(colleaguesBehind(services, ...(step?.runId ? [step.runId] : [])));
  return people.length > 0 ? { agentId, people } : undefined;
}

type GrantNeeds = Pick<Services, 'clock' | 'kv' | 'settings' | 'numbers' | 'agents' | 'runs' | 'people'>;

/** What each answer leaves behind for later steps, in the settings or beside them. */
const leaves: Record<RequestChoice, (services: GrantNeeds, request: SecurityRequest) => void> = {
  once() {},
  free(services, request) {
    for (const tool of toolsOf(request)) keepGrant(services, 'tool', tool);
  },
  spends(services, request) {
    for (const tool of toolsOf(request)) keepGrant(services, 'tool', { ...tool, spends: true });
  },
  setting: (services, request) => openForGood(services, request, (_, { capability }) => wholeSetting(capability)),
  place: (services, request) =>
    openForGood(services, request, (opening, need) =>
      need.place ? opens[need.place.kind](need.place.value, opening, need) : wholeSetting(need.capability),
    ),
  decline() {},
};

function toolsOf({ step, more = [] }: SecurityRequest): ToolPass[] {
  return [step, ...more.map((need) => need.step)].flatMap((one) => one?.tool ?? []);
}

type Opened = Partial<SecuritySettings>;

interface Opening {
  services: GrantNeeds;
  /** As it is once all before this need is opened. */
  section: Omit<SecuritySettings, 'mode'>;
  /** For whom, when that is not the owner. */
  crowd?: Crowd;
}

/**
 * What an "Always" for a place opens of the settings, or keeps beside them. The settings' other keys stay out: written down as
 * they apply in Trust AI mode, they would stay open after a switch to Secure mode.
 */
const opens: Record<RequestPlace['kind'], (place: string, opening: Opening, need: JudgedNeed) => Opened> = {
  folder(folder, { section }, { capability }) {
    const readFolders = withPlace(section.readFolders, folder);
    if (capability === 'read') return { readFolders };
    return { writeFolders: withPlace(section.writeFolders, folder), ...(section.read === 'chosen' && { readFolders }) };
  },
  site: (site, { section }) => ({ web: chosen(section.web), webDomains: withPlace(section.webDomains, site) }),
  app: (app, { section }) => ({
    computer: chosen(section.computer),
    computerApps: withPlace(section.computerApps, app),
  }),
  // Every yes keeps the login (`allowLogin`), this one for good.
  login: () => ({}),
  connector(_, { services }, { step }) {
    if (step?.connector) keepGrant(services, 'app', step.connector);
    return {};
  },
  reply(address, { services, crowd }) {
    if (crowd) keepGrant(services, 'reply', { ...crowd, address });
    return {};
  },
  person(_, { services, crowd }, { step }) {
    if (crowd && step?.hearer) keepGrant(services, 'hearer', { ...crowd, hearer: step.hearer.id });
    return {};
  },
  elsewhere: () => throwBadRequest('What lies elsewhere is not opened for good.'),
};

function openForGood(
  services: GrantNeeds,
  request: SecurityRequest,
  openedBy: (opening: Opening, need: JudgedNeed) => Opened,
): void {
  const { settings } = services;
  const crowd = crowdOf(services, request);
  const section = crowd ? allowedFor(services, crowd) : securitySettings(settings.get());
  const opened: Opened = {};
  for (const need of [request, ...(request.more ?? [])])
    Object.assign(opened, openedBy({ services, section: { ...section, ...opened }, crowd }, need));
  if (Object.keys(opened).length === 0) return;
  const patch = { security: opened };
  if (crowd) allowFor(services, crowd, opened);
  else withChangeAuthor({ kind: 'person', name: personName(services) }, patch, () => settings.update(patch));
}

function wholeSetting(capability: GateCapability): Opened {
  return { [capability]: capability === 'read' || capability === 'write' ? 'all' : 'yes' };
}

function withPlace(list: readonly string[] = [], place: string): string[] {
  return [...new Set([...list, place])];
}

function chosen(value: SecuritySettings['web']): SecuritySettings['web'] {
  return value === 'ask' ? 'chosen' : value;
}
