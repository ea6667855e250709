import { errorText, OstrelError } from '../../../common/errors.ts';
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
import type { AcpAgentSpec, AcpProvider } from './launch/acp-agents.ts';

const probeMs = 15 * secondMs;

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
export async function startAcpSignIn(engine: Engine, account: Account, spec: AcpAgentSpec) {
  const name = providerName(spec.provider);
  const refused = (message: string) => new OstrelError('unavailable', message);
  if (!engine.authMethods || !engine.authenticate) throw refused(`${name} is not available.`);
  const method = acpSignInMethod(spec, await engine.authMethods(account));
  if (!method) {
    throw refused(`${name} offers no sign-in Tamsel can start. Sign in once in ${name} itself, then check again.`);
  }
  const done: Promise<{ ok: boolean; message?: string }> = engine.authenticate(account, method.id).then(
    (ok) => (ok === 'timeout' ? { ok: false, message: signInTimeoutText(acpSignInMinutes) } : { ok }),
    (error) => ({ ok: false, message: acpSignInRefusal(spec, errorText(error)) }),
  );
  return { done };
}

function acpSignInMethod({ signInMethod }: AcpAgentSpec, methods: AuthMethod[]): AuthMethod | undefined {
  return methods.find(({ id, name }) => {
    const words = `${id} ${name}`;
    return signInMethod?.test(words) && !/api[\s_-]?key|vertex/i.test(words);
  });
}

function acpSignInRefusal({ provider }: AcpAgentSpec, message: string): string {
  const said = oneLine(message);
  const known = refusals.find(([of, pattern]) => of === provider && pattern.test(said));
  return known?.[2] ?? `${providerName(provider)} refused the sign-in: ${cutText(said, 300)}`;
}
