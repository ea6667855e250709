import { errorText, OstrelError } from '../../../common/errors.ts';
import type { AcpProvider, AgentsWith } from '../../../common/models/coding-agents.ts';
import { providerName } from '../../../common/models/providers.ts';
import type { Account } from '../../../common/records/account.ts';
import { cutText, oneLine } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { signInTimeoutText } from '../../models/accounts/sign-ins/cli/sign-in-run.ts';
import type { Services } from '../../services.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import type { AuthMethod, Engine } from '../contract/engine.ts';
import { acpSignInMinutes } from './authenticate-acp.ts';
import { AcpAgent } from './connection/acp-agent.ts';
import { isAcpAuthRequired } from './connection/acp-errors.ts';

const probeMs = 15 * secondMs;

/** By its id and name, the method of `authenticate` that signs in to the plan. */
const signInMethods: Partial<Record<string, RegExp>> = {
  'gemini-cli': /oauth|google/i,
  antigravity: /^oauth-personal\b/i,
} satisfies Record<AgentsWith<'signIn', 'protocol'>, RegExp>;

const refusals: [AcpProvider, RegExp, string][] = [
  [
    'gemini-cli',
    /no longer supported for gemini code assist for individuals|unsupported_client/i,
    'Gemini CLI no longer accepts personal Google accounts. Use “Google plan” in Settings → Models if you’re eligible for Antigravity, or connect a Gemini API key.',
  ],
  [
    'gemini-cli',
    /must be a named user on your organization['’]s gemini code assist|lack(?:s)? a gemini code assist licen[cs]e/i,
    'If you use Gemini CLI on your own, remove GOOGLE_CLOUD_PROJECT from this PC and sign in again. In a company, ask your Google Cloud admin for a Gemini Code Assist license.',
  ],
  [
    'gemini-cli',
    /this account requires setting the google_cloud_project/i,
    'Gemini CLI needs a Google Cloud project for this account. Ask your Google Cloud admin which project to use, then set GOOGLE_CLOUD_PROJECT to its project ID.',
  ],
  [
    'antigravity',
    /\bage (?:is )?(?:unverified|not verified|could not be verified|cannot be verified)\b|\b(?:under 18|at least 18 years old)\b/i,
    'Google Antigravity is only for people 18 or older. If you meet that requirement, verify your age with Google and try again.',
  ],
];

/** Whether the PC's own login opens a session; nothing when that stays unknown. */
export async function probeAcpSignIn(
  services: Pick<Services, 'paths' | 'outside' | 'supervisor' | 'accounts'>,
  provider: string,
  stop: AbortSignal,
) {
  const launch = await services.accounts.acpLauncher.resolve({ provider });
  if (!launch) return undefined;
  const signal = AbortSignal.any([stop, AbortSignal.timeout(probeMs)]);
  let agent: AcpAgent | undefined;
  try {
    agent = await AcpAgent.start(services, { key: `detect:${provider}`, launch, env: services.outside.env, signal });
    await agent.probe(engineCwdDir(services.paths), probeMs);
    return true;
  } catch (error) {
    return isAcpAuthRequired(error) ? false : undefined;
  } finally {
    await agent?.dispose();
  }
}

/** Starts the agent's own sign-in, which opens the browser. `done` never fails. */
export async function startAcpSignIn(engine: Engine, account: Account) {
  const { provider } = account;
  const name = providerName(provider);
  const refused = (message: string) => new OstrelError('unavailable', message);
  if (!engine.authMethods || !engine.authenticate) throw refused(`${name} is not available.`);
  const method = acpSignInMethod(provider, await engine.authMethods(account));
  if (!method) {
    throw refused(`${name} offers no sign-in Tamsel can start. Sign in once in ${name} itself, then check again.`);
  }
  const done: Promise<{ ok: boolean; message?: string }> = engine.authenticate(account, method.id).then(
    (ok) => (ok === 'timeout' ? { ok: false, message: signInTimeoutText(acpSignInMinutes) } : { ok }),
    (error) => ({ ok: false, message: acpSignInRefusal(provider, errorText(error)) }),
  );
  return { done };
}

function acpSignInMethod(provider: string, methods: AuthMethod[]): AuthMethod | undefined {
  return methods.find(({ id, name }) => {
    const words = `${id} ${name}`;
    return signInMethods[provider]?.test(words) && !/api[\s_-]?key|vertex/i.test(words);
  });
}

function acpSignInRefusal(provider: string, message: string): string {
  const said = oneLine(message);
  const known = refusals.find(([of, pattern]) => of === provider && pattern.test(said));
  return known?.[2] ?? `${providerName(provider)} refused the sign-in: ${cutText(said, 300)}`;
}
