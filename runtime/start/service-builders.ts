import { guarded } from '../../machine/log/log.ts';
import { RunningRecord } from '../../machine/processes/left-running.ts';
import { ProcessSupervisor } from '../../machine/processes/process-supervisor.ts';
import { BrowserManager } from '../browser/browser-manager.ts';
import { FarBrowsers } from '../browser/live/far-browsers.ts';
import { browserPull, startBrowserView } from '../browser/live/start-browser-view.ts';
import { PersonBrowser } from '../browser/person/person-browser.ts';
import { siteRulesOf } from '../browser/site-rules.ts';
import { buildCalendar, buildCalendarSources } from '../calendar/build-calendar.ts';
import { Calls } from '../calls/calls.ts';
import { ComputerUse } from '../computer/computer-use.ts';
import { buildApps } from '../connectors/build-apps.ts';
import { CompanyPcs } from '../devices/company-pcs.ts';
import { DeviceMesh } from '../devices/mesh/device-mesh.ts';
import { PwaService } from '../devices/web-app/pwa-service.ts';
import { ManagedPaths } from '../engines/cli/native-sessions/managed-paths.ts';
import { createEngines } from '../engines/create-engines.ts';
import { FeedbackService } from '../feedback/feedback-service.ts';
import { UsageCounter } from '../feedback/usage-counter.ts';
import { AttachmentTexts } from '../media/attachment-text.ts';
import { PlanLoginProofs } from '../media/hearing/plan-login-proofs.ts';
import { Transcriber } from '../media/hearing/transcriber.ts';
import { VoiceNoteTranscripts } from '../media/hearing/voice-notes/voice-note-transcripts.ts';
import { MediaService } from '../media/library/media-service.ts';
import { AgyRunner } from '../media/making/plans/agy/agy-runner.ts';
import { OpenCopies } from '../media/opening/open-copies.ts';
import { LocalSpeech } from '../media/speech/local-speech.ts';
import { SpeechLimits } from '../media/speech-limits.ts';
import { buildFileStore } from '../media/store/build-file-store.ts';
import { buildUploadStagings } from '../media/store/upload-staging.ts';
import { Subconscious } from '../memory/companion/subconscious.ts';
import { KnowledgeFinder } from '../memory/finder/knowledge-finder.ts';
import { KnowledgeService } from '../memory/knowledge/knowledge-service.ts';
import { RetentionService } from '../memory/retention/retention-service.ts';
import { VectorService } from '../memory/vectors/vector-service.ts';
import { AccountsService } from '../models/accounts/accounts-service.ts';
import { ModelCatalog } from '../models/catalog/model-catalog.ts';
import { DecisionService } from '../models/decisions/decision-service.ts';
import { GitHubSignIn } from '../models/github/github-sign-in.ts';
import { buildProgramFinder } from '../models/programs/program-finder.ts';
import { ModelRouter } from '../models/routing/model-router.ts';
import { SpendLedger } from '../models/spend/spend-ledger.ts';
import { announceChangedEntries } from '../numbers/announce-changed-entries.ts';
import { Numbers } from '../numbers/numbers.ts';
import { AgentsService } from '../org/agents/agents-service.ts';
import { ChatService } from '../org/chats/chat-service.ts';
import { MessageFlow } from '../org/delivery/message-flow.ts';
import { ModesStore } from '../org/modes/modes-store.ts';
import { setupPeople } from '../org/people/setup-people.ts';
import { SideView } from '../pane/live/side-view.ts';
import { PaneShares } from '../pane/shares/pane-shares.ts';
import { SideTabsFile } from '../pane/side-tabs-file.ts';
import { TabPositions } from '../pane/tab-positions.ts';
import { PhoneUse } from '../phone-use/phone-use.ts';
import { Pointers } from '../pointers/pointers.ts';
import { AgentCore } from '../prompts/agent-core/agent-core.ts';
import { AvatarMirror } from '../prompts/agent-core/avatar-mirror.ts';
import { TextFeed } from '../prompts/feed/text-feed.ts';
import { PublicLibrary } from '../prompts/library/public-library.ts';
import { DataFolderReadme } from '../prompts/maps/data-folder-readme.ts';
import { PosixShellProbe } from '../prompts/sections/environment/posix-shell-probe.ts';
import { PromptBuilder } from '../prompts/sections/prompt-builder.ts';
import { SkillRegistry } from '../prompts/skills/skill-registry.ts';
import { PromptTexts } from '../prompts/texts/prompt-texts.ts';
import { trackSecurityChanges } from '../security/changes/track-security-changes.ts';
import { buildVault } from '../security/secrets/build-vault.ts';
import { SecretFiles } from '../security/secrets/secret-files.ts';
import { createSecurityGate } from '../security/security-gate.ts';
import { SecurityTexts } from '../security/texts/security-texts.ts';
import { setupPatterns } from '../server/first-run/patterns/setup-patterns.ts';
import { Notifier } from '../server/notifier/notifier.ts';
import { StatusWriter } from '../server/status/status-writer.ts';
import type { Services } from '../services.ts';
import { buildSplits } from '../splits/build-splits.ts';
import { watchPages } from '../storage/custom/pages.ts';
import { watchTheme } from '../storage/custom/theme.ts';
import { SettingsStore } from '../storage/settings/settings-store.ts';
import { DataFolderWatcher } from '../storage/watcher/data-folder-watcher.ts';
import { CompanySync } from '../sync/company-sync.ts';
import { NextDueFile } from '../tasks/schedules/next-due-file.ts';
import { Scheduler } from '../tasks/schedules/scheduler.ts';
import { WakeQueue } from '../tasks/wakes/wake-queue.ts';
import { EvidenceChecker } from '../tasks/watch/evidence/evidence-checker.ts';
import { Ownership } from '../tasks/watch/ownership.ts';
import { TaskService } from '../tasks/work/task-service.ts';
import { McpServer } from '../tools/mcp/mcp-server.ts';
import { ToolRegistry } from '../tools/tool-registry.ts';
import { Dispatcher } from '../turns/dispatcher.ts';
import { RunService } from '../turns/journal/run-service.ts';
import { ContextLedger } from '../turns/ledger/context-ledger.ts';
import { WorkPresence } from '../turns/presence/work-presence.ts';
import { buildRamGate } from '../turns/ram-gate/build-ram-gate.ts';
import { RunningTurns } from '../turns/running-turns.ts';
import { SessionSweeper } from '../turns/sessions/session-sweeper.ts';
import { WorkStopSwitch } from '../work-stop/work-stop-switch.ts';
import type { BuildOptions } from './build-services.ts';
import { registerBuiltinTools } from './builtin-tools.ts';

/** What stands before the first service is built. */
export type Ground = Pick<Services, 'clock' | 'log' | 'paths' | 'host' | 'outside' | 'identity' | 'db' | 'kv' | 'bus'>;

type ServiceBuilders = {
  [Name in Exclude<keyof Services, keyof Ground>]: (
    services: Services,
    options: BuildOptions,
  ) => Services[Name] | Promise<Services[Name]>;
};

/**
 * How each service is made, in the order of building. While it runs, a builder may use only the services above it,
 * and its own is not in the container yet. One that needs more than a few lines stands beside its service.
 */
export const serviceBuilders: ServiceBuilders = {
  rootWatcher: ({ paths, clock, log, bus }) => {
    const watcher = started(new DataFolderWatcher({ root: paths.data, clock, log }));
    watchTheme(paths.data, watcher, bus, log);
    watchPages(paths.data, watcher, bus);
    return watcher;
  },
  settings: ({ kv, bus, clock, log, paths, rootWatcher }) =>
    new SettingsStore({ kv, bus, clock, log, dataDir: paths.data, watcher: rootWatcher }),
  numbers: (services) => {
    const { db, clock, log, bus, paths } = services;
    const numbers = new Numbers({
      db,
      clock,
      log,
      bus,
      paths,
      ownerName: () => services.settings.profileName(),
      stampIds: true,
      betweenTurns: (step) => services.dispatcher.betweenTurns(step),
      workerFile: new URL('merge-worker.js', import.meta.url),
    });
    announceChangedEntries(numbers, bus);
    return numbers;
  },
  pcs: (services) => new CompanyPcs(services),
  sync: () => new CompanySync(),

  security: (services) => {
    trackSecurityChanges(services);
    return createSecurityGate(services);
  },

  secrets: buildVault,

  secretFiles: async (services) => {
    const secretFiles = new SecretFiles(services);
    await secretFiles.start();
    return secretFiles;
  },

  sideTabs: (services) => started(new SideTabsFile(services)),
  tabPositions: (services) => new TabPositions(services),

  files: buildFileStore,
  media: (services) => started(new MediaService(services)),
  attachmentTexts: (services) => new AttachmentTexts(services),
  uploads: buildUploadStagings,
  openCopies: (services) => new OpenCopies(services),
  speechLimits: () => new SpeechLimits(),
  supervisor: ({ log, clock, kv, paths }) =>
    new ProcessSupervisor({ log, clock, record: new RunningRecord(kv, paths.data) }),
  finder: buildProgramFinder,
  agy: (services) => new AgyRunner(services),

  texts: (services, { version }) => new TextFeed(services, version),

  github: (services) => new GitHubSignIn(services),

  promptTexts: (services) => {
    const promptTexts = new PromptTexts(services);
    promptTexts.watch();
    return promptTexts;
  },
  securityTexts: (services) => new SecurityTexts(services),

  agents: (services) => new AgentsService(services),
  wakes: ({ db, clock }) => new WakeQueue(db, clock),
  runs: (services) => new RunService(services),
  notifications: (services) => new Notifier(services),
  chats: (services) => new ChatService(services),
  delivery: (services) => new MessageFlow(services),
  tasks: (services) => new TaskService(services),
  ownership: (services) => new Ownership(services),
  scheduler: (services) =>
    new Scheduler(services, { nextDue: new NextDueFile(services.paths.data, { log: services.log }) }),

  knowledge: (services) => {
    const knowledge = new KnowledgeService(services);
    void knowledge.startMemory(services.rootWatcher);
    return knowledge;
  },
  retention: (services) => started(new RetentionService(services)),

  skills: (services) => new SkillRegistry(services),
  library: (services) => new PublicLibrary(services),
  knowledgeFinder: (services) => new KnowledgeFinder(services),

  agentCore: (services) => {
    const agentCore = new AgentCore(services);
    guarded(services.log, 'agent folders not started', () => agentCore.start());
    return agentCore;
  },
  avatarMirror: (services) => {
    const mirror = new AvatarMirror(services);
    guarded(services.log, 'avatar copies not started', () => mirror.start());
    return mirror;
  },
  rootMaps: (services) => new DataFolderReadme(services),
  status: (services) => started(new StatusWriter(services)),
  modes: (services) => started(new ModesStore(services)),

  accounts: (services, { fakeEngine }) => new AccountsService(services, fakeEngine),

  managedPaths: ({ db, clock, pcs }) => new ManagedPaths(db, clock, () => pcs.self()?.id ?? ''),
  engines: (services, { fakeEngine }) => createEngines(services, { fake: fakeEngine }),
  sessionSweeper: (services) => started(new SessionSweeper(services)),

  catalog: (services, { fakeEngine }) => new ModelCatalog(services, { feeds: !fakeEngine }),
  router: (services) => new ModelRouter(services),
  spend: ({ db, clock }) => new SpendLedger(db, clock),

  decisions: (services) => new DecisionService(services),

  prompts: (services) => new PromptBuilder(services),
  posixShell: (services) => new PosixShellProbe(services),

  workPresence: (services) => started(new WorkPresence(services)),
  usage: (services) => new UsageCounter(services),
  feedback: (services) => new FeedbackService(services),

  ledger: (services) => started(new ContextLedger(services)),

  subconscious: (services) =>
    new Subconscious(services, services.outside.env.TAMSEL_COMPANION === 'off' ? { runner: 'off' } : {}),
  evidence: () => new EvidenceChecker(),

  vectors: (services) => new VectorService(services),
  localSpeech: (services) => new LocalSpeech(services),
  stt: (services) => new Transcriber(services),
  voiceNotes: (services) => new VoiceNoteTranscripts(services),
  planLoginProofs: (services) => new PlanLoginProofs(services),

  tools: (services) =>
    registerBuiltinTools(new ToolRegistry(services, (call, state) => services.turns.setCall(call, state))),
  mcp: (services, { version, baseUrl = () => 'http://127.0.0.1' }) => new McpServer(services, { version, baseUrl }),

  apps: buildApps,
  devices: (services) => new DeviceMesh(services),
  pwa: (services, { baseUrl = () => '' }) => new PwaService(services, () => Number(URL.parse(baseUrl())?.port ?? 0)),

  ramGate: buildRamGate,
  turns: (services) => new RunningTurns(services, services),
  dispatcher: (services) => new Dispatcher(services),
  workStop: (services) => {
    const workStop = new WorkStopSwitch(services);
    workStop.restore();
    return workStop;
  },

  splits: buildSplits,
  calendar: buildCalendar,
  calendarSources: buildCalendarSources,

  pointers: (services) => new Pointers(services),
  computer(services) {
    const computer = new ComputerUse(services);
    computer.signIn?.start();
    return computer;
  },
  browsers(services) {
    const browsers = new BrowserManager(services, { rules: siteRulesOf(services) });
    services.bus.on('run.upserted', ({ splitId, endedAt }) => {
      if (splitId && endedAt !== undefined) browsers.partEnded(splitId);
    });
    return browsers;
  },
  personBrowser: (services) => new PersonBrowser(services),
  browserView: startBrowserView,
  farBrowsers: (services) => new FarBrowsers(services),
  browserPull,
  sideView: (services) => new SideView(services),
  paneShares: (services) => new PaneShares(services),
  phoneUse: (services) => new PhoneUse(services),

  people: setupPeople,
  calls: (services) => new Calls(services),
  patterns: setupPatterns,
};

function started<Service extends { start(): void }>(service: Service): Service {
  service.start();
  return service;
}
