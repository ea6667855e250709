import { win32 } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { dropUndefined } from '../../common/columns.ts';
import type { RequestChoice, SecurityRequestView } from '../../common/records/security-request.ts';
import { effectiveSecurity, trustSecurity } from '../../common/security/effective-security.ts';
import { appKey, permissionLabels, type SecuritySettings } from '../../common/security/security-settings.ts';
import { visibleLine } from '../../common/text/visible-text.ts';
import { guarded } from '../../machine/log/log.ts';
import type { Services } from '../services.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import type { GatePlaces } from './agent-places.ts';
import { callerScopeNow } from './caller.ts';
import { type FileScope, fileScopeOf } from './gate/file-scope.ts';
import { gateNames } from './gate/gate-names.ts';
import type { GateRequest, GateResult, GateStep } from './gate/gate-request.ts';
import { changedText, closedText } from './gate/gate-texts.ts';
import { hiddenFromColleagues } from './gate/hidden-from-colleagues.ts';
import { isLoginAllowed } from './requests/allowed-logins.ts';
import { answerOption, answerRequest, releaseOpened } from './requests/answer-request.ts';
import { waitForPerson, whereFrom } from './requests/ask-person.ts';
import { PendingRequests } from './requests/pending-requests.ts';
import { postBlockedLine } from './requests/tell-outcome.ts';
import { securityVerdict, type Verdict, type VerdictLevel, verdictRanks } from './security-verdict.ts';

const appOpenMs = 120_000;

/** Every step of an agent that the security settings govern passes here: it runs, waits for the person or is refused. */
export class SecurityGate {
  readonly #pending: PendingRequests;
  readonly #places: GatePlaces;
  readonly #onceApps = new Map<string, number>();

  constructor(
    private readonly services: Services,
    private readonly waitMs = 120_000,
  ) {
    this.#pending = new PendingRequests(services.kv, services.clock);
    this.#places = {
      ...services.paths,
      ownApp: appKey(win32.basename(services.host.app.executable)),
      programs: () => services.apps.programPlaces(),
    };
  }

  current(): SecuritySettings {
    const security = effectiveSecurity(this.services.settings.get());
    // The company's PCs may work on a member's too, but that one is the member's.
    return security.otherPcs || !this.services.pcs.hasEmployer() ? security : { ...security, otherPcs: 'ask' };
  }

  /** The verdict, without asking anybody. */
  check(step: GateStep & Pick<GateRequest, 'runId'>): VerdictLevel {
    return this.#verdict(step).verdict;
  }

  gate(request: GateRequest): Promise<GateResult> {
    return this.gateAll([request]);
  }

  /** One step with all it needs, asked for in order. Nobody is asked about a step of which a part is closed. */
  async gateAll(requests: readonly GateRequest[]): Promise<GateResult> {
    const hidden = requests.flatMap((request) => hiddenFromColleagues(this.services, request) ?? [])[0];
    if (hidden) return { ok: false, text: hidden };
    if (requests.every((request) => this.check(request) === 'open')) return { ok: true };
    const closed = this.#refuseClosed(requests);
    if (closed) return closed;
    const notes = new Set<string>();
    const allowedOnce: GateRequest[] = [];
    for (const request of requests) {
      const { verdict, capability } = this.#verdict(request);
      const { fingerprint } = request;
      const covered = allowedOnce.some((one) => one.fingerprint === fingerprint && one.capability === capability);
      if (verdict !== 'ask' || covered) continue;
      const asked = { ...request, capability };
      const waiting = { bySecure: this.bySecure(request, 'ask'), waitMs: this.waitMs };
      const { outcome, text } = await waitForPerson(this.services, this.#pending, asked, waiting);
      if (outcome === 'waiting') this.#giveBack(allowedOnce.filter((one) => one.fingerprint !== fingerprint));
      if (outcome === 'waiting' || outcome === 'decline' || outcome === 'spent') return { ok: false, text };
      if (outcome === 'once') allowedOnce.push(asked);
      notes.add(text);
    }
    const changed = await this.#changedMeanwhile(requests);
    // The person may have switched to Secure mode while the step waited.
    return this.#refuseClosed(requests) ?? changed ?? { ok: true, note: [...notes].join(' ') };
  }

  /** Settles a request and closes its to-do; `not_found` when it does not wait on this PC. */
  answer(requestId: string, given: RequestChoice): void {
    const choice = answerOption(callerScopeNow(), given);
    const { place } = answerRequest(this.services, this.#pending, requestId, choice);
    if (choice !== 'decline' && place?.kind === 'app') this.#onceApps.set(place.value, this.services.clock.now());
  }

  /** The run's steps go on without the person's answer. It wakes the agent when it comes. */
  endWaits(runId: string): void {
    this.#pending.endWaits(runId);
  }

  /** Oldest first. */
  requests(): SecurityRequestView[] {
    return this.#pending
      .list()
      .map(({ id, agentId, agentName, at, capability, summary, text, place, chatId }) =>
        dropUndefined({ id, agentId, agentName, at, capability, summary, text, place, chatId }),
      );
  }

  /** Gives the function that ends the following. */
  follow(): () => void {
    const { bus, log } = this.services;
    const release = () => releaseOpened(this.services, this.#pending);
    // Deferred, so that an "Always" answer settles its own request before the others are looked at.
    const lookAgain = () => queueMicrotask(() => guarded(log, 'held security requests not looked at', release));
    const offs = [bus.on('settings.updated', lookAgain), bus.on('ids.moved', () => this.#pending.reload())];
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

  fileScope(agentId: string): FileScope {
    return fileScopeOf(this.current(), this.#places, agentId);
  }

  /** A text as a model may read it. */
  redact(text: string): string {
    return attempt(() => this.services.secrets.redact(text)) ?? '[text withheld: redaction unavailable]';
  }

  /** Whether Secure mode is why the step stands at `level`: Trust AI mode would be milder. */
  bySecure(step: GateStep, level: VerdictLevel): boolean {
    const security = this.current();
    if (security.mode === 'trust' || step.login) return false;
    return verdictRanks[securityVerdict(trustSecurity(security), this.#places, step).verdict] < verdictRanks[level];
  }

  /** A command and a look at the screen reach all that the owner has: for a colleague, the owner is asked each time. */
  #verdict(step: GateStep & Pick<GateRequest, 'runId'>): Verdict {
    if (step.login) {
      return { verdict: isLoginAllowed(this.services, step.login) ? 'open' : 'ask', capability: step.capability };
    }
    const decided = securityVerdict(this.current(), this.#places, step);
    const reachesAll = ['commands', 'computer', 'phone'].includes(decided.capability);
    const isForColleague = decided.verdict === 'open' && reachesAll && colleagueView(this.services, step.runId);
    return isForColleague ? { ...decided, verdict: 'ask' } : decided;
  }

  /** The step did not run, so the person need not allow these parts of it again when it comes back. */
  #giveBack(allowedOnce: GateRequest[]): void {
    for (const { agentId, fingerprint } of allowedOnce) this.#pending.grant(agentId, fingerprint);
  }

  async #changedMeanwhile(requests: readonly GateRequest[]): Promise<GateResult | undefined> {
    for (const { fingerprint, summary, readAgain } of requests) {
      if (!readAgain || (await readAgain()) === fingerprint) continue;
      return { ok: false, text: changedText(gateNames(this.services), visibleLine(this.redact(summary), 300)) };
    }
    return undefined;
  }

  #refuseClosed(requests: readonly GateRequest[]): GateResult | undefined {
    for (const request of requests) {
      const verdict = this.#verdict(request);
      if (verdict.verdict !== 'closed') continue;
      const names = gateNames(this.services);
      const bySecure = verdict.why !== 'security' && this.bySecure(request, 'closed');
      const reason = `${permissionLabels[verdict.capability]} is closed on ${names.pc}${bySecure ? ' in Secure mode' : ''}`;
      postBlockedLine(this.services, { ...request, ...whereFrom(this.services, request) }, reason);
      return { ok: false, text: closedText(names, verdict, bySecure) };
    }
    return undefined;
  }
}

export function createSecurityGate(services: Services): SecurityGate {
  const gate = new SecurityGate(services);
  gate.follow();
  return gate;
}
