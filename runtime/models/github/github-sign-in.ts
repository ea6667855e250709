import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { type GitHubView, githubSecretId } from '../../../common/methods/github.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import type { DeviceFlow } from './device-flow.ts';
import {
  codeExpiredText,
  githubClientId,
  githubScopes,
  loginOf,
  noAppText,
  pollForToken,
  requestDeviceCode,
} from './device-flow.ts';

/** The company's sign-in to GitHub, by the device flow. Its token stands in the vault and nowhere else. */
export class GitHubSignIn {
  readonly #listeners = new Set<(view: GitHubView) => void>();
  #flow?: DeviceFlow;
  #timer?: unknown;
  #error?: string;
  /** Counts the endings, so that a late answer to an ended flow changes nothing. */
  #run = 0;

  constructor(
    private readonly services: Services,
    private readonly timers: Timers = unrefTimers,
  ) {}

  view(): GitHubView {
    const { kv, secrets, clock } = this.services;
    if (this.#flow && clock.now() < this.#flow.expiresAt) {
      const { userCode, verificationUri, expiresAt } = this.#flow;
      return { state: 'waiting', userCode, verificationUri, expiresAt };
    }
    const { login, at } = asObject(kv.get('github', 'signin'));
    return typeof login === 'string' && typeof at === 'number' && secrets.find(githubSecretId)
      ? { state: 'signed-in', login, at }
      : this.#signedOut();
  }

  #signedOut(): GitHubView {
    const noApp = !githubClientId(this.services.outside.env);
    return noApp ? { state: 'signed-out', noApp, error: noAppText } : { state: 'signed-out', error: this.#error };
  }

  observe(listener: (view: GitHubView) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  async begin(): Promise<GitHubView> {
    this.cancel();
    this.#error = undefined;
    const run = this.#run;
    const flow = await requestDeviceCode(this.services.outside, this.services.clock.now());
    if (run !== this.#run) return this.view();
    this.#flow = flow;
    this.#pollLater(flow, run);
    return this.#tell();
  }

  /** Ends a sign-in that waits for the person. */
  cancel(): void {
    this.#run++;
    this.timers.clear(this.#timer);
    this.#flow = undefined;
  }

  signOut(): GitHubView {
    attempt(() => this.services.secrets.remove(githubSecretId));
    this.services.kv.delete('github', 'signin');
    return this.#end();
  }

  /** Nothing while signed out. The vault logs the domain that the token goes to. */
  async token(domain = 'api.github.com'): Promise<string | undefined> {
    if (!this.services.kv.get('github', 'signin')) return undefined;
    return this.services.secrets.useIfThere(githubSecretId, domain);
  }

  #pollLater(flow: DeviceFlow, run: number): void {
    this.#timer = this.timers.set(() => void this.#poll(flow, run), flow.interval * secondMs);
  }

  async #poll(flow: DeviceFlow, run: number): Promise<unknown> {
    const { outside, clock, log } = this.services;
    if (clock.now() >= flow.expiresAt) return this.#end(codeExpiredText);
    const answer = (await guardedAsync(log, 'github sign-in: poll failed', () => pollForToken(outside, flow))) ?? flow;
    if (run !== this.#run) return;
    if ('error' in answer) return this.#end(answer.error);
    if ('interval' in answer) return this.#pollLater({ ...flow, interval: answer.interval }, run);
    try {
      const login = await loginOf(outside, answer.token);
      if (run !== this.#run) return;
      await this.#store(login, answer.token);
      log.info('github sign-in done');
      return this.#end();
    } catch (error) {
      log.warn('github sign-in: token not stored', { error: errorText(error) });
      return run === this.#run && this.#end('Signed in on GitHub, but Tamsel could not store the sign-in. Try again.');
    }
  }

  async #store(login: string, value: string): Promise<void> {
    const { secrets, kv, clock } = this.services;
    const description = [
      `The GitHub account @${login}, signed in under Settings › Apps with the scopes "${githubScopes}": repositories, issues, pull requests and workflows.`,
      `For git, gh and the GitHub API use GH_TOKEN=secret://${githubSecretId}.`,
      'An organisation that restricts OAuth apps answers 403 until one of its owners approves "Tamsel" once at https://github.com/organizations/<org>/settings/oauth_application_policy; signing in again does not help.',
      'Revoke it at https://github.com/settings/applications.',
    ].join(' ');
    const label = `GitHub sign-in (@${login})`;
    await secrets.save({
      id: githubSecretId,
      label,
      kind: 'token',
      value,
      source: 'github.com',
      route: 'keys',
      description,
    });
    kv.set('github', 'signin', { login, at: clock.now() }, clock.now());
  }

  #end(error?: string): GitHubView {
    this.cancel();
    this.#error = error;
    return this.#tell();
  }

  #tell(): GitHubView {
    const view = this.view();
    for (const listener of this.#listeners) attempt(() => listener(view));
    return view;
  }
}
