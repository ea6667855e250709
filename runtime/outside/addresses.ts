import { type MailServiceId, mailServices } from '../../common/connectors/mail-services.ts';
import { publicDocumentStore } from '../../common/feedback/receiver.ts';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Every address that the runtime reaches by itself. A service of the maker has none until it is set. */
const knownAddresses = {
  githubApi: 'https://api.github.com',
  githubWeb: 'https://github.com',
  githubRaw: 'https://raw.githubusercontent.com',
  braveSearchApi: 'https://api.search.brave.com',
  tavilyApi: 'https://api.tavily.com',
  keenableApi: 'https://api.keenable.ai',
  telegramApi: 'https://api.telegram.org',
  duckDuckGo: 'https://html.duckduckgo.com',
  bing: 'https://www.bing.com',
  falApi: 'https://api.fal.ai/v1',
  chatGpt: 'https://chatgpt.com',
  // Steers the calls that a ChatGPT plan carries.
  openAiApi: 'https://api.openai.com',
  // The vendors' install scripts, without their ending: ".ps1" on Windows, ".sh" elsewhere.
  claudeInstaller: 'https://claude.ai/install',
  codexInstaller: 'https://chatgpt.com/codex/install',
  antigravityInstaller: 'https://antigravity.google/cli/install',
  grokInstaller: 'https://x.ai/cli/install',
  kimiInstaller: 'https://code.kimi.com/kimi-code/install',
  pwshInstaller: 'https://aka.ms/install-powershell',
  // Where detection looks for local model servers.
  ollama: 'http://127.0.0.1:11434',
  lmstudio: 'http://127.0.0.1:1234',
  llamacppApp: 'http://127.0.0.1:9931',
  llamacpp: 'http://127.0.0.1:8080',
  vllm: 'http://127.0.0.1:8000',
  // An account on one of these hosts, or below one, is spoken to in that service's own way.
  openRouterApi: 'https://openrouter.ai',
  mistralApi: 'https://mistral.ai',
  moonshotApi: 'https://moonshot.ai',
  qwenApi: 'https://aliyuncs.com',
  vercelAiGateway: 'https://ai-gateway.vercel.sh',
  // Fetched once a day: list prices, and the maker's newest model priors.
  modelDirectory: 'https://openrouter.ai/api/v1/models',
  modelPriors: undefined,
  // The maker's public library: the folder of its index, and its catalogue when that lies elsewhere.
  libraryUrl: undefined,
  libraryCatalog: undefined,
  // "owner/name" on GitHub: the library's entries from there count as trusted.
  makerSkillsRepo: undefined,
  // The maker's published description of this program, which some apps' sign-in servers take for a registration.
  clientMetadata: undefined,
  // Where the person signs in to connected calendars.
  googleSignIn: 'https://accounts.google.com',
  googleTokens: 'https://oauth2.googleapis.com',
  microsoftSignIn: 'https://login.microsoftonline.com',
  googleCalendar: 'https://www.googleapis.com/calendar/v3',
  microsoftGraph: 'https://graph.microsoft.com/v1.0',
  documentStore: publicDocumentStore,
  // The maker's page that a phone opens from a pairing code.
  pairingPage: undefined,
  // The maker's page of this program, where a phone gets the newest app.
  productPage: undefined,
  // The maker's meeting server, and a public one that tells a PC its address outside.
  meetingServer: undefined,
  stunServer: 'stun:stun.cloudflare.com:3478',
  // Where the models that run on this PC are downloaded from.
  speechModels: 'https://github.com/k2-fsa/sherpa-onnx/releases/download',
  modelHub: 'https://huggingface.co',
  // Mozilla's public list of mail servers.
  mailSettings: 'https://autoconfig.thunderbird.net',
  ...mailServiceAddresses(),
  // Under test only: the server that answers for every site from which a skill is installed.
  skillSites: undefined,
  // The maker's page, which push services are told as the sender's contact. The name is nobody's until there is one.
  projectPage: 'https://tamsel.example',
  // Under test only: the server that takes the pushes to every push service.
  pushServices: undefined,
} satisfies Record<string, string | undefined>;

type Known = typeof knownAddresses;

export type Addresses = { [Name in keyof Known]: Known[Name] extends string ? string : string | undefined };

type MailServiceAddress = `${MailServiceId}${'Imap' | 'Smtp' | 'Caldav'}`;

function mailServiceAddresses() {
  const addresses = Object.entries(mailServices).flatMap(([id, { imap, smtp, caldav }]) => [
    [`${id}Imap`, imap ?? undefined],
    [`${id}Smtp`, smtp ?? undefined],
    [`${id}Caldav`, caldav ?? undefined],
  ]);
  return Object.fromEntries(addresses) as Record<MailServiceAddress, string | undefined>;
}

/** Nothing listens on this port. */
export const nowhere = 'http://127.0.0.1:1';

/** The variable that replaces an address: `githubApi` has `TAMSEL_GITHUB_API`. */
export function addressVariable(name: keyof Addresses): string {
  return `TAMSEL_${name.replace(/[A-Z]/g, '_$&').toUpperCase()}`;
}

/** Under `OSTREL_TEST_DATA` an address that was not replaced leads nowhere, so that no test leaves its machine. */
export function readAddresses(env: Environment): Addresses {
  const names = Object.keys(knownAddresses) as (keyof Addresses)[];
  const addressOf = (name: keyof Addresses) =>
    env[addressVariable(name)] || (env.OSTREL_TEST_DATA && knownAddresses[name] ? nowhere : knownAddresses[name]);
  return Object.fromEntries(names.map((name) => [name, addressOf(name)])) as Addresses;
}
