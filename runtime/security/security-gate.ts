import { win32 } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { dropUndefined, setFields } from '../../common/columns.ts';
import {
  isForGood,
  isNo,
  type RequestChoice,
  type SecurityRequestView,
} from '../../common/records/security-request.ts';
import { effectiveSecurity, trustSecurity } from '../../common/security/effective-security.ts';
import { appKey, permissionLabels, type SecuritySettings } from '../../common/security/security-settings.ts';
import { listText, presentTexts } from '../../common/text/present-texts.ts';
import { visibleLine } from '../../common/text/visible-text.ts';
import { withWebScheme } from '../../common/web-address.ts';
import { tryParseUrl } from '../../common/web-hosts.ts';
import { sha256Hex } from '../../machine/encodings.ts';
import { realPathReadings, resolveRealPath } from '../../machine/files/real-path.ts';
import { guarded } from '../../machine/log/log.ts';
import { whyKeptAtHome } from '../models/home/home-files.ts';
import { hasSeenToLinesOf } from '../org/agent-texts/unread-lines.ts';
import type { Services } from '../services.ts';
import type { TaskEdit } from '../tasks/work/mutate-task.ts';
import { type MaskedStep, maskedStepRefusal } from '../tools/pipeline/masks-in-step.ts';
import { type Loss, pathsLost, statesLost } from '../tools/shell/files-lost.ts';
import { filesRun } from '../tools/shell/files-run.ts';
import { commandWords } from '../tools/shell/words/command-words.ts';
import { callerScopeNow, callingPersonId } from '../visibility/caller.ts';
import { isMailSender } from '../visibility/colleague-ids.ts';
import { asTheyStand, colleaguesBehind, colleagueView } from '../visibility/colleague-turn.ts';
import type { GatePlaces } from './agent-places.ts';
import { engineSecurityFor, placesFor } from './gate/colleague-rights.ts';
import { colleagueVerdict } from './gate/colleague-verdict.ts';
import { type FileScope, fileScopeOf } from './gate/file-scope.ts';
import { gateNames } from './gate/gate-names.ts';
import type { GateRequest, GateResult, StepOfRun } from './gate/gate-request.ts';
import { closedText, questionChangedText } from './gate/gate-texts.ts';
import { whyHidden } from './gate/hidden-files.ts';
import { isKeptFrom, keptText, noteGiven } from './gate/kept-from.ts';
import { isReplyDictated, isReplyNamed } from './gate/named-to-owner.ts';
import { openedAddress } from './gate/others-addresses.ts';
import { fileOfOthers } from './gate/others-files.ts';
import { othersWish, othersWishText } from './gate/others-wish.ts';
import { OwnersOrder } from './gate/owners-order.ts';
import { addressNeeds, needsOfCommand } from './gate/owners-turn.ts';
import { permissionRules } from './gate/permission-rules.ts';
import { isRewritten, noteOwnerRead, withUnseenWords } from './gate/unseen-words.ts';
import { noteOwners, noteWriting, settleWritings } from './gate/whose-files.ts';
import { type NamedFacts, Yes } from './gate/yes.ts';
import { grantOf, isLoginAllowed } from './lasting-grants/lasting-grants.ts';
import {
  answerOption,
  answerRequest,
  endQuestionsFor,
  endQuestionsOfGone,
  givesSecretsAway,
  refuseOwnQuestion,
  releaseOpened,
} from './requests/answer-request.ts';
import type { AskPersonNeeds } from './requests/ask-person.ts';
import { askPerson, takeBackRequest } from './requests/ask-person.ts';
import { whereFrom } from './requests/new-request.ts';
import { closeOpened } from './requests/opened-by-answer.ts';
import { type EndedWait, PendingRequests, type SecurityRequest } from './requests/pending-requests.ts';
import { placeOfSeries, seriesOfFile, seriesOfMade, seriesOfSite } from './requests/request-place.ts';
import { closeRequestTodo, lostItsTodo, renewRequestTodo } from './requests/request-todo.ts';
import { SettledForTurn } from './requests/settled-for-turn.ts';
import { forgetWakes, postBlockedLine } from './requests/tell-outcome.ts';
import {
  type HeldThere,
  rightsOf,
  securityVerdict,
  type Verdict,
  type VerdictLevel,
  verdictRanks,
} from './security-verdict.ts';
import { refuseOldKey } from './start-address.ts';

type Needs = AskPersonNeeds &
  Pick<
    Services,
    'bus' | 'secrets' | 'files' | 'knowledge' | 'ledger' | 'tools' | 'splits' | 'scheduler' | 'accounts' | 'catalog'
  >;

const appOpenMs = 120_000;

/** Every step of an agent that the security settings govern passes here: it runs, waits for the person or is refused. */
export class SecurityGate {
  readonly #pending: PendingRequests;
  readonly #turns = new SettledForTurn();
  readonly #places: GatePlaces;
  readonly #onceApps = new Map<string, number>();
  readonly #heldThere = new Map<string, HeldThere>();

  constructor(
    private readonly services: Needs,
    private readonly waitMs = 120_000,
  ) {
    this.#pending = new PendingRequests(services.kv, services.clock);
    this.#places = {
      ...services.paths,
      ownApp: appKey(win32.basename(services.host.app.executable)),
      programs: () => services.apps.programPlaces(),
      mayTell: (connector) => grantOf(services, 'app', connector) !== undefined,
      toolCost(tool) {
        const said = grantOf(services, 'tool', tool);
        return said && (said.spends ? 'money' : 'nothing');
      },
    };
  }

  current(): SecuritySettings {
    const security = effectiveSecurity(this.services.settings.get());
    // The company's PCs may work on a member's too, but that one is the member's.
    const { pcs } = this.services;
    const isOwners = security.otherPcs !== undefined || !(pcs.hasEmployer() || pcs.isMembers());
    return isOwners ? security : { ...security, otherPcs: 'ask' };
  }

  /** The verdict, without asking anybody. */
  check(step: StepOfRun): VerdictLevel {
    return this.#judge(step).verdict;
  }

  /** The hosts that the person has opened to this turn alone, each without what lies under it. */
  sitesOfTurn(runId: string | undefined): string[] {
    return this.#turns.allowed(runId ?? '').flatMap((series) => placeOfSeries('web', series) ?? []);
  }

  /** The same for programs of this PC. */
  programsOfTurn(runId: string | undefined): string[] {
    return this.#turns.allowed(runId ?? '').flatMap((series) => placeOfSeries('computer', series) ?? []);
  }

  /** Whether a turn for others has made the file, or it lies there for them. */
  isMadeFor(step: Pick<StepOfRun, 'agentId' | 'runId' | 'path'>): boolean {
    return this.#withFinds({ ...step, capability: 'read' }).file === 'own';
  }

  /** For a guest's run: what the PC where its step began holds back, this one holds back too. */
  holdAsThere(runId: string, levels: HeldThere): () => void {
    this.#heldThere.set(runId, levels);
    return () => this.#heldThere.delete(runId);
  }

  /** Why a coding agent's own tool must not take an allowed step: it would write a mask over the value behind it. */
  maskedStepRefusal(step: MaskedStep): string | undefined {
    return maskedStepRefusal(this.services, step);
  }

  /** All that the step of a coding agent's own tool needs, with what its command or the address that it opens needs besides. */
  needsOf<Step extends StepOfRun & Pick<GateRequest, 'given' | 'command'>>(step: Step): Step[] {
    const context = this.#turnOf(step);
    const { capability, given = '', command = capability === 'commands' ? given : '' } = step;
    const besides = [...addressNeeds([step], context), ...needsOfCommand(command, context)];
    const needs = besides.map((need) => ({ ...step, ...need }));
    // One of them may be the step itself, with more to be said of it.
    return needs.some((need) => need.capability === capability) ? needs : [step, ...needs];
  }

  #turnOf({ agentId: id, runId = '' }: StepOfRun) {
    const { services } = this;
    const { conversationId, taskId, splitId } = services.runs.get(runId) ?? {};
    const split = splitId ? services.splits.turnFor(splitId) : undefined;
    return { services, agent: { id }, runId, conversationId, taskId, split };
  }

  /** The owner has written the address down to be opened: that is their yes to its site, for this turn. */
  #openOrdered(request: GateRequest): void {
    const { capability, runId = '', site, address = '', eachTime } = request;
    if (capability !== 'web' || !site || !runId || eachTime || colleaguesBehind(this.services, runId).length > 0)
      return;
    const series = seriesOfSite(site);
    const url = tryParseUrl(withWebScheme(address));
    if (url && !this.#turns.of(runId, series) && OwnersOrder.of(this.#turnOf(request)).namesLink(url))
      this.#turns.note(runId, [series], 'once');
  }

  /** What a coding agent's own command runs, and does to files. */
  commandFacts(step: StepOfRun & Pick<GateRequest, 'given' | 'cwd'>): Pick<GateRequest, 'runs' | 'wish'> {
    const { given = '', cwd = this.services.paths.workspace } = step;
    const wish = this.check(step) === 'open' ? undefined : commandWords(this.services, given, cwd);
    return { runs: filesRun(this.services, given, { cwd }), ...(wish && { wish }) };
  }

  /** What such a step, or one that writes these files, would remove or write over. Nothing where nobody is asked. */
  async filesLost(
    step: StepOfRun & Pick<GateRequest, 'given' | 'cwd'>,
    written: readonly string[],
  ): Promise<Loss[] | undefined> {
    const { given = '', cwd = this.services.paths.workspace, capability } = step;
    if (!permissionRules[capability].files) return undefined;
    if (![step, ...written.map((path) => ({ ...step, path }))].some((one) => this.check(one) !== 'open'))
      return undefined;
    const places = written.map((path) => ({ path: resolveRealPath(path, cwd), isRemoved: false }));
    return statesLost(capability === 'write' ? places : pathsLost(this.services, given, cwd));
  }

  gate(request: GateRequest): Promise<GateResult> {
    return this.gateAll([request]);
  }

  /** One step with all it needs, in one question. Nobody is asked about a step of which a part is closed. */
  async gateAll(given: readonly GateRequest[]): Promise<GateResult> {
    const requests = given.map((request) =>
      withUnseenWords(this.services, this.#forItsPlace(this.#forItsPeople(request))),
    );
    const result = await this.#ask(given, requests);
    if (result.ok) {
      forgetWakes(this.services, requests);
      for (const request of requests) {
        noteOwnerRead(this.services, request);
        noteWriting(this.services, request);
        noteGiven(this.services, request);
        this.#noteMade(request);
      }
      const written = requests.filter(({ capability, elsewhere }) => capability === 'write' && !elsewhere);
      this.#pending.noteChange(
        written.flatMap(({ places }) => places?.split('\n') ?? []),
        resolveRealPath(this.#places.workspace),
      );
    }
    return result;
  }

  async #ask(given: readonly GateRequest[], requests: readonly GateRequest[]): Promise<GateResult> {
    const hidden = requests.flatMap(
      (request) => whyHidden(this.services, request) ?? whyKeptAtHome(this.services, request) ?? [],
    )[0];
    if (hidden) return { ok: false, text: hidden };
    const agentId = requests[0]?.agentId ?? '';
    if (requests.every((request) => this.check(request) === 'open')) return { ok: true, yes: Yes.to(agentId) };
    const closed = this.#refuseClosed(requests);
    if (closed) return closed;
    for (const request of requests) this.#openOrdered(request);
    const held = requests.flatMap((request) => {
      const { verdict, capability } = this.#judge(request);
      return verdict === 'ask' && !this.#isOfCommand(request, requests) ? { ...request, capability } : [];
    });
    const names: NamedFacts = Object.assign({}, ...held.map((one) => one.names));
    const yes = Yes.to(agentId, names);
    const [first, ...others] = held.filter(({ saidThere, capability }) => !saidThere?.includes(capability));
    if (!first) return { ok: true, yes };
    const asked = [first, ...others] as const;
    const bySecure = asked.some((request) => this.bySecure(request, 'ask'));
    const waiting = { pending: this.#pending, turns: this.#turns, bySecure, waitMs: this.waitMs };
    const answer = await askPerson(this.services, asked, waiting);
    if (!answer.ok) return answer;
    const changed = this.#movedMeanwhile(requests) ?? (await this.#changedMeanwhile(given));
    // The person may have switched to Secure mode while the step waited. There a tool runs only if it costs nothing.
    const answered = requests.map((request) => (request.tool ? { ...request, unsure: undefined } : request));
    const refused = this.#refuseClosed(answered) ?? changed;
    if (refused) return refused;
    const { isOthers, isFresh, ...passed } = answer;
    return { ...passed, yes: Yes.to(agentId, isOthers ? { ...names, lost: undefined } : names, isFresh) };
  }

  /** Whoever lets a command run lets it run in its folder: "reading files" would say less than it does. */
  #isOfCommand({ capability, path, cwd }: GateRequest, step: readonly GateRequest[]): boolean {
    const isBeside = capability === 'read' && step.some((one) => one.capability === 'commands');
    return isBeside && !!path && !!cwd && resolveRealPath(path, this.#places.workspace) === resolveRealPath(cwd);
  }

  /**
   * Settles a request and closes its to-do; `not_found` when it does not wait on this PC. `by`: a colleague who answers; `said`:
   * what was written with it.
   */
  answer(requestId: string, given: RequestChoice, { by, said }: { by?: string; said?: string } = {}): void {
    const choice = answerOption(this.services, callerScopeNow(), given);
    const asked = this.#pending.get(requestId);
    if (choice !== 'decline' && asked && givesSecretsAway(asked)) refuseOldKey(this.services, callerScopeNow());
    refuseOwnQuestion(this.services, asked, by ?? callingPersonId());
    const request = answerRequest(this.services, this.#pending, requestId, choice, { said });
    const { place, more = [] } = request;
    // A login, a connected app or what some people may is opened without a change of the settings.
    if (isForGood(choice)) releaseOpened(this.services, this.#pending);
    if (isNo(choice)) return;
    for (const { step } of [request, ...more])
      if (step?.follows) noteOwners(this.services, step.follows.path, step.follows.content);
    for (const one of [place, ...more.map((need) => need.place)]) {
      if (one?.kind === 'app') this.#onceApps.set(one.value, this.services.clock.now());
    }
  }

  /** The answer to the question of that to-do was taken back, and all that it lets through goes with it. */
  takeBackAnswer(todoId: string): void {
    const { tasks } = this.services;
    this.#pending.takeBack(todoId);
    const stays = closeOpened(this.services, todoId);
    if (stays.length === 0 || !tasks.repo.get(todoId)) return;
    const summary = `Taken back, but ${listText(stays)}`;
    const tell: TaskEdit = (todo) => setFields(todo, { result: todo.result && { ...todo.result, summary } });
    tasks.emit(tasks.mutate(todoId, tell));
  }

  /** The questions of an agent that works on another PC from now on. */
  letGo(agentId: string): SecurityRequest[] {
    return this.#pending.leave(agentId);
  }

  /** From the PC that the agent comes from. It sends them again until it hears that they came, and some are answered by then. */
  takeUp(agentId: string, requests: unknown): void {
    const isOpen = (request: SecurityRequest) => {
      if (lostItsTodo(this.services, request)) return false;
      const isOver = hasSeenToLinesOf(this.services, agentId, request.askedBy);
      if (isOver) closeRequestTodo(this.services, request, 'decline', 'Another turn has seen to it');
      return !isOver;
    };
    for (const request of this.#pending.takeUp(agentId, requests, isOpen)) renewRequestTodo(this.services, request);
    releaseOpened(this.services, this.#pending);
  }

  /** The pipeline asks this for the steps of the app's tools. */
  async mayStep(runId: string | undefined): Promise<boolean> {
    return runId === undefined || this.services.turns.mayStep(runId);
  }

  /** What the turn has to read before a step of its engine's own tools. */
  newsBefore(runId: string | undefined): string {
    return runId === undefined ? '' : this.services.turns.takeFirst(runId);
  }

  /**
   * The run's steps go on without the person's answer. It wakes the agent when it comes, unless the run's work was taken or has
   * changed: then the question ends.
   */
  endWaits(runId: string, outcome?: EndedWait): void {
    this.#pending.endWaits(runId, outcome);
  }

  /** The person has stopped the work for which an agent had asked. A step that waits now sees that itself. */
  takeBack(isOver: (request: SecurityRequest) => boolean): void {
    for (const request of this.#pending.list())
      if (!this.#pending.isWaitedFor(request.id) && isOver(request))
        takeBackRequest(this.services, this.#pending, request);
  }

  /** Oldest first. */
  requests(): SecurityRequestView[] {
    return this.#pending
      .list()
      .map(({ taskId, todoId, fingerprint, fingerprints, bySecure, runs, isChanged, askedBy, step, more, ...view }) =>
        dropUndefined({ ...view, more: more?.map(({ step: _, ...need }) => need) }),
      );
  }

  /** Gives the function that ends the following. */
  follow(): () => void {
    const { bus, log } = this.services;
    const release = () => releaseOpened(this.services, this.#pending);
    // Deferred, so that an "Always" answer settles its own request before the others are looked at.
    const lookAgain = () => queueMicrotask(() => guarded(log, 'held security requests not looked at', release));
    const settle = () => guarded(log, 'whose words files hold not noted', () => settleWritings(this.services));
    const offs = [
      bus.on('run.upserted', ({ endedAt }) => {
        if (endedAt) settle();
      }),
      bus.on('settings.updated', lookAgain),
      bus.on('ids.moved', () => this.#pending.reload()),
      bus.on('person.upserted', ({ id, status }) => {
        if (status === 'revoked') endQuestionsFor(this.services, this.#pending, id);
      }),
      // On a member's PC, a colleague goes so.
      bus.on('person.removed', ({ id }) => endQuestionsFor(this.services, this.#pending, id)),
      bus.on('agent.upserted', ({ id }) => endQuestionsOfGone(this.services, this.#pending, id)),
    ];
    return () => {
      for (const off of offs) off();
    };
  }

  /** The apps that an answer opened for computer use a moment ago. */
  openApps(): string[] {
    const since = this.services.clock.now() - appOpenMs;
    for (const [app, at] of this.#onceApps) if (at < since) this.#onceApps.delete(app);
    return [...this.#onceApps.keys()];
  }

  fileScope({ agentId, runId }: Pick<StepOfRun, 'agentId' | 'runId'>): FileScope {
    const people = runId ? asTheyStand(this.services, colleaguesBehind(this.services, runId)) : [];
    const security = this.current();
    if (people.length === 0) return fileScopeOf(security, this.#places, agentId);
    return fileScopeOf(engineSecurityFor(people, security), placesFor(people, this.#places), agentId);
  }

  /** A text as a model may read it. */
  redact(text: string): string {
    return attempt(() => this.services.secrets.redact(text)) ?? '[text withheld: redaction unavailable]';
  }

  /** Whether Secure mode is why the step stands at `level`: Trust AI mode would be milder. */
  bySecure(step: StepOfRun, level: VerdictLevel): boolean {
    const security = this.current();
    if (security.mode === 'trust' || step.login || step.eachTime) return false;
    return verdictRanks[this.#verdict(step, trustSecurity(security)).verdict] < verdictRanks[level];
  }

  #judge(step: StepOfRun): Verdict {
    const own = this.#verdict(step);
    const there = this.#heldThere.get(step.runId ?? '')?.[own.capability] ?? 'open';
    return verdictRanks[there] > verdictRanks[own.verdict] ? { ...own, verdict: there, why: 'there' } : own;
  }

  #verdict(step: StepOfRun & Pick<GateRequest, 'names'>, security = this.current()): Verdict {
    const { services } = this;
    const { agentId, capability, login } = step;
    const view = colleagueView(services, step.runId);
    if (login) {
      const isAllowed = isLoginAllowed(services, login, view && { agentId, people: view.crowd });
      return { verdict: isAllowed ? 'open' : 'ask', capability };
    }
    // In Secure mode nobody but the owner has money asked about; of a tool, they only say what it is.
    const unsure = view && !step.tool ? undefined : step.unsure;
    const owners = securityVerdict(rightsOf(security), this.#places, { ...step, unsure });
    const reply = view && capability === 'message' ? step.names?.reply : undefined;
    if ([isReplyNamed, isReplyDictated].some((isOwners) => isOwners(services, step.runId, reply))) return owners;
    const decided = view ? colleagueVerdict(services, view, this.#places, this.#withFinds(step), owners) : owners;
    const isAsked =
      decided.verdict === 'open' &&
      (step.eachTime || othersWish(services, { ...step, capability: decided.capability }));
    return isAsked ? { ...decided, verdict: 'ask' } : decided;
  }

  /** What the owner allowed for somebody is no yes to the same step for another. */
  #forItsPeople(request: GateRequest): GateRequest {
    const people = request.runId ? colleaguesBehind(this.services, request.runId) : [];
    if (people.length > 0) {
      const found = this.#withFinds(request);
      const about = presentTexts([request.about, isKeptFrom(this.services, request) && keptText]).join('\n');
      const fingerprint = presentTexts([request.fingerprint, found.file, ...people]).join(' ');
      return { ...found, fingerprint, ...(about && { about }) };
    }
    const others = othersWish(this.services, { ...request, capability: this.#verdict(request).capability });
    if (!others) return request;
    const about = presentTexts([request.about, othersWishText(this.services, others)]).join(' ');
    return { ...request, about, eachTime: true };
  }

  /** In a turn for others, with what it finds at its path or address. */
  #withFinds<Step extends StepOfRun & Pick<GateRequest, 'names' | 'replyTo'>>(
    step: Step,
  ): Step & Pick<GateRequest, 'file' | 'opens' | 'replyTo'> {
    const { runId = '', capability, names, replyTo = names?.reply?.only } = step;
    const isNoted = (series: string) => this.#turns.of(runId, series) === 'once';
    const isOfMail = capability === 'message' && colleaguesBehind(this.services, runId).some(isMailSender);
    return {
      ...step,
      file: fileOfOthers(this.services, step, isNoted),
      opens: openedAddress(this.services, step),
      replyTo: isOfMail ? replyTo : undefined,
    };
  }

  /** What a turn for others makes is its own until it ends. */
  #noteMade({ capability, file, path = '', runId = '' }: GateRequest): void {
    if (capability !== 'write' || (file !== 'own' && file !== 'new')) return;
    for (const real of realPathReadings(path, this.#places.workspace))
      this.#turns.note(runId, [seriesOfFile(real), ...(file === 'new' ? [seriesOfMade(real)] : [])], 'once');
  }

  /** A link on its path may lead elsewhere by the time of the answer, or of the next try. */
  #forItsPlace(request: GateRequest): GateRequest & { places?: string } {
    const places = this.#placesOf(request);
    return places
      ? { ...request, places, fingerprint: `${request.fingerprint} ${sha256Hex(places).slice(0, 16)}` }
      : request;
  }

  #placesOf({ path, elsewhere }: GateRequest): string | undefined {
    if (path === undefined || elsewhere) return undefined;
    return realPathReadings(path, this.#places.workspace).join('\n');
  }

  #movedMeanwhile(requests: readonly (GateRequest & { places?: string })[]): GateResult | undefined {
    const isTaken = (request: GateRequest) => request.file !== 'there' && this.#withFinds(request).file === 'there';
    const moved = requests.find(
      (request) =>
        request.places !== this.#placesOf(request) || isTaken(request) || isRewritten(this.services, request),
    );
    return moved && this.#changed(moved);
  }

  #changed({ summary }: GateRequest): GateResult {
    return { ok: false, text: questionChangedText(gateNames(this.services), visibleLine(this.redact(summary), 300)) };
  }

  async #changedMeanwhile(requests: readonly GateRequest[]): Promise<GateResult | undefined> {
    for (const request of requests) {
      const { fingerprint, readAgain } = request;
      if (readAgain && (await readAgain()) !== fingerprint) return this.#changed(request);
    }
    return undefined;
  }

  #refuseClosed(requests: readonly GateRequest[]): GateResult | undefined {
    for (const request of requests) {
      const verdict = this.#judge(request);
      if (verdict.verdict !== 'closed') continue;
      const names = gateNames(this.services);
      const bySecure = verdict.why !== 'security' && this.bySecure(request, 'closed');
      const label = permissionLabels[verdict.capability];
      const where = `is closed on ${names.pc}${bySecure ? ' in Secure mode' : ''}`;
      const reason = `${label} ${verdict.why === 'colleague' ? `is ${names.person}'s alone to order` : where}`;
      postBlockedLine(this.services, { ...request, ...whereFrom(this.services, request) }, reason);
      return { ok: false, text: closedText(names, verdict, bySecure) };
    }
    return undefined;
  }
}

export function createSecurityGate(services: Needs): SecurityGate {
  const gate = new SecurityGate(services);
  gate.follow();
  return gate;
}
