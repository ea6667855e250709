import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { maxLabelLength } from '../models/accounts/account-labels.ts';
import { installableClis } from '../models/coding-agents.ts';
import { accountProviders, endpointProviders, keyVariables } from '../models/providers.ts';
import type {
  Account,
  AccountTestResult,
  AddedAccount,
  ResetOutcome,
  SignInStart,
  UsageSummary,
} from '../records/account.ts';
import type { DetectionReport } from '../records/detection-report.ts';
import { tryParseUrl } from '../web-hosts.ts';
import { method, reading, repeatable } from './method.ts';

const id = is.id;
const flag = is.boolean.maybe();
const label = is.text(maxLabelLength, { allowEmpty: true }).maybe();
const offerKey = is.text(300).bounded().about('The key of an offer in the `found` list of accounts.detect.');

/** A pasted key often brings a line break with it. */
const apiKey = is
  .lines(4096, { allowEmpty: true })
  .about('The key, or the handle secret://<id> of a stored one.')
  .maybe();

const baseUrl = is
  .text(2048, { allowEmpty: true })
  .map((url, key) =>
    !url.trim() || /^https?:$/.test(tryParseUrl(url)?.protocol ?? '') ? url : rejectParam(key, 'an http(s) URL'),
  )
  .maybe();

const signInCode = is
  .lines(4096)
  .map((code, key) => (/[\x00-\x1f\x7f]/.test(code) ? rejectParam(key, 'a code without control characters') : code));

export const accountMethods = {
  'accounts.list': reading<Account[]>().takes('Every model account.'),
  'accounts.running': reading<Record<string, number>>().takes('How many turns run on each account now.'),
  'accounts.detect': reading<DetectionReport>().takes(
    'The coding CLIs, sign-ins, local model servers and key variables on this PC.',
    { force: flag },
  ),
  'accounts.add': method<AddedAccount>().takesOnly(
    'Adds a model account: an API key, a server, a key variable of the environment, or the sign-in of a coding CLI.',
    {
      provider: is.oneOf(accountProviders),
      label,
      apiKey,
      baseUrl,
      envVar: is.oneOf(keyVariables).maybe(),
      detected: flag,
      ownServer: flag,
    },
  ),
  'accounts.update': repeatable<Account>().takesOnly('Renames an account, orders it, or switches it on or off.', {
    id,
    label,
    priority: is.integer(-10_000, 10_000).maybe(),
    enabled: flag,
    credits: flag,
    extraUsage: flag,
    thisPcOnly: flag,
    planVoice: flag,
    ownServer: flag,
  }),
  'accounts.setupCredits': repeatable<{ taskId: string; assignee: string }>().takesOnly(
    "Hands the set-up of a Claude plan's API credits to an agent.",
    { id },
  ),
  'accounts.useFound': repeatable<Account>().takesOnly('Makes a sign-in found on this PC an account.', {
    key: offerKey,
    thisPcOnly: flag,
  }),
  'accounts.declineFound': repeatable().takesOnly('Declines a sign-in found on this PC.', { key: offerKey }),
  'accounts.login': repeatable<SignInStart>().takes('Starts the sign-in of a coding CLI account.', { id }),
  'accounts.loginCode': repeatable<{ ok: boolean }>().takesOnly(
    'Hands the code that a sign-in page showed to the running sign-in.',
    { id, code: signInCode },
  ),
  'accounts.logout': repeatable().takes('Signs an account out.', { id }),
  'accounts.remove': repeatable().takes('Removes an account.', { id }),
  'accounts.install': repeatable().takes('Installs a coding CLI on this PC.', { provider: is.oneOf(installableClis) }),
  'accounts.check': repeatable<Account>().takesOnly('Asks the service of an account whether it answers.', { id }),
  'accounts.try': repeatable<AccountTestResult>().takesOnly(
    'Runs one tiny turn on an account to see whether it works.',
    {
      id,
    },
  ),
  'accounts.useReset': method<{ outcome: ResetOutcome }>().takesOnly(
    'Redeems one banked rate-limit reset of a ChatGPT plan.',
    { id, creditId: is.text(200).maybe() },
  ),
  'accounts.test': reading<{ models: string[] }>().takesOnly(
    "Lists an API endpoint's models without saving anything; the key is used for this call only.",
    { provider: is.oneOf(endpointProviders), baseUrl, apiKey },
  ),
  'usage.list': reading<UsageSummary[]>().takes('The usage windows of the plan accounts.', { refresh: flag }),
};
