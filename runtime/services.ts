import type { HostAdapter } from '../common/desktop/host-adapter.ts';
import type { Clock } from '../common/time/clock.ts';
import type { Log } from '../machine/log/log.ts';
import type { ProcessSupervisor } from '../machine/processes/process-supervisor.ts';
import type { CalendarService } from './calendar/calendar-service.ts';
import type { CalendarSources } from './calendar/calendar-sources.ts';
import type { CallService, TalkerVoice } from './calls/call-service.ts';
import type { ConnectorsService } from './connectors/connectors-service.ts';
import type { CompanyPcs } from './devices/company-pcs.ts';
import type { DeviceIdentity } from './devices/device-identity.ts';
import type { DeviceMesh } from './devices/mesh/device-mesh.ts';
import type { PhoneUse } from './devices/phones/list-phones.ts';
import type { PwaService } from './devices/web-app/pwa-service.ts';
import type { ManagedPaths } from './engines/cli/native-sessions/managed-paths.ts';
import type { EngineRegistry } from './engines/engine-registry.ts';
import type { FeedbackService } from './feedback/feedback-service.ts';
import type { UsageCounter } from './feedback/usage-counter.ts';
import type { AttachmentTexts } from './media/attachment-text.ts';
import type { PlanLoginProofs } from './media/hearing/plan-login-proofs.ts';
import type { Transcriber } from './media/hearing/transcriber.ts';
import type { VoiceNoteTranscripts } from './media/hearing/voice-notes/voice-note-transcripts.ts';
import type { MediaService } from './media/library/media-service.ts';
import type { AgyRunner } from './media/making/plans/agy/agy-runner.ts';
import type { OpenCopies } from './media/opening/open-copies.ts';
import type { LocalSpeech } from './media/speech/local-speech.ts';
import type { SpeechLimits } from './media/speech-limits.ts';
import type { FileStore } from './media/store/file-store.ts';
import type { UploadStaging } from './media/store/upload-staging.ts';
import type { Subconscious } from './memory/companion/subconscious.ts';
import type { KnowledgeFinder } from './memory/finder/knowledge-finder.ts';
import type { KnowledgeService } from './memory/knowledge/knowledge-service.ts';
import type { RetentionService } from './memory/retention/retention-service.ts';
import type { VectorService } from './memory/vectors/vector-service.ts';
import type { AccountsService } from './models/accounts/accounts-service.ts';
import type { Relogin } from './models/accounts/relogin/relogin.ts';
import type { ModelCatalog } from './models/catalog/model-catalog.ts';
import type { DecisionService } from './models/decisions/decision-service.ts';
import type { GitHubSignIn } from './models/github/github-sign-in.ts';
import type { ProgramFinder } from './models/programs/program-finder.ts';
import type { ModelRouter } from './models/routing/model-router.ts';
import type { SpendLedger } from './models/spend/spend-ledger.ts';
import type { Numbers } from './numbers/numbers.ts';
import type { AgentsService } from './org/agents/agents-service.ts';
import type { ChatService } from './org/chats/chat-service.ts';
import type { MessageFlow } from './org/delivery/message-flow.ts';
import type { ModesStore } from './org/modes/modes-store.ts';
import type { PeopleService } from './org/people/people-service.ts';
import type { Outside } from './outside/outside.ts';
import type { SideTabsFile } from './pane/side-tabs-file.ts';
import type { TabPositions } from './pane/tab-positions.ts';
import type { AgentCore } from './prompts/agent-core/agent-core.ts';
import type { AvatarMirror } from './prompts/agent-core/avatar-mirror.ts';
import type { TextFeed } from './prompts/feed/text-feed.ts';
import type { PublicLibrary } from './prompts/library/public-library.ts';
import type { DataFolderReadme } from './prompts/maps/data-folder-readme.ts';
import type { PosixShellProbe } from './prompts/sections/environment/posix-shell-probe.ts';
import type { PromptBuilder } from './prompts/sections/prompt-builder.ts';
import type { SkillRegistry } from './prompts/skills/skill-registry.ts';
import type { PromptTexts } from './prompts/texts/prompt-texts.ts';
import type { DataFolderWatcher } from './prompts/watcher/data-folder-watcher.ts';
import type { SecretFiles } from './security/secrets/secret-files.ts';
import type { SecretVault } from './security/secrets/secret-vault.ts';
import type { SecurityGate } from './security/security-gate.ts';
import type { SecurityTexts } from './security/texts/security-texts.ts';
import type { PatternStore } from './server/first-run/patterns/pattern-store.ts';
import type { Notifier } from './server/notifier/notifier.ts';
import type { RepairMode } from './server/repair/repair-mode.ts';
import type { StatusWriter } from './server/status/status-writer.ts';
import type { SplitService } from './splits/split-service.ts';
import type { DataPaths } from './storage/data-paths.ts';
import type { Database } from './storage/database.ts';
import type { EventBus } from './storage/event-bus.ts';
import type { KvStore } from './storage/kv-store.ts';
import type { SettingsStore } from './storage/settings/settings-store.ts';
import type { Scheduler } from './tasks/schedules/scheduler.ts';
import type { WakeQueue } from './tasks/wakes/wake-queue.ts';
import type { EvidenceChecker } from './tasks/watch/evidence/evidence-checker.ts';
import type { Ownership } from './tasks/watch/ownership.ts';
import type { TaskService } from './tasks/work/task-service.ts';
import type { McpServer } from './tools/mcp/mcp-server.ts';
import type { ToolRegistry } from './tools/tool-registry.ts';
import type { BrowserRead } from './tools/web/browser-read.ts';
import type { Dispatcher } from './turns/dispatcher.ts';
import type { RunService } from './turns/journal/run-service.ts';
import type { ContextLedger } from './turns/ledger/context-ledger.ts';
import type { WorkPresence } from './turns/presence/work-presence.ts';
import type { RamGate } from './turns/ram-gate/ram-gate.ts';
import type { RunningTurns } from './turns/running-turns.ts';
import type { SessionSweeper } from './turns/sessions/session-sweeper.ts';
import type { WorkStopSwitch } from './turns/work-stop-switch.ts';

/** A service that nothing calls yet; it gets an interface with its first caller. */
type Later = Record<never, never>;

/**
 * Every service of the runtime, in the order of building. A service keeps the container and looks its
 * neighbours up when it needs them, so one built early can use one built later.
 */
export interface Services {
  clock: Clock;
  log: Log;
  paths: DataPaths;
  host: HostAdapter;
  outside: Outside;
  /** There alone is a company that did not start. */
  repair?: RepairMode;

  /** This PC's, towards other devices. */
  identity: DeviceIdentity;
  db: Database;
  kv: KvStore;
  bus: EventBus;

  rootWatcher: DataFolderWatcher;
  settings: SettingsStore;
  numbers: Numbers;
  pcs: CompanyPcs;

  security: SecurityGate;
  secrets: SecretVault;
  secretFiles: SecretFiles;
  sideTabs: SideTabsFile;
  tabPositions: TabPositions;
  files: FileStore;
  media: MediaService;
  attachmentTexts: AttachmentTexts;
  uploads: Record<'own' | 'people', UploadStaging>;
  openCopies: OpenCopies;
  speechLimits: SpeechLimits;
  supervisor: ProcessSupervisor;
  finder: ProgramFinder;
  agy: AgyRunner;
  texts: TextFeed;
  github: GitHubSignIn;
  prompts: PromptTexts;
  securityTexts: SecurityTexts;

  org: AgentsService;
  wakes: WakeQueue;
  runs: RunService;
  notifications: Notifier;
  chats: ChatService;
  delivery: MessageFlow;
  tasks: TaskService;
  ownership: Ownership;
  scheduler: Scheduler;

  knowledge: KnowledgeService;
  privacy: RetentionService;
  dataLifecycle: Pick<RetentionService, 'stop'>;
  skills: SkillRegistry;
  library: PublicLibrary;
  knowledgeFinder: KnowledgeFinder;
  agentCore: AgentCore;
  avatarMirror: AvatarMirror;
  rootMaps: DataFolderReadme;
  status: StatusWriter;
  modes: ModesStore;

  accounts: AccountsService;
  managedPaths: ManagedPaths;
  engines: EngineRegistry;
  sessionSweeper: SessionSweeper;
  catalog: ModelCatalog;
  router: ModelRouter;
  decisions: DecisionService;
  spend: SpendLedger;
  context: PromptBuilder;
  posixShell: PosixShellProbe;
  workPresence: WorkPresence;
  usage: UsageCounter;
  feedback: FeedbackService;
  ledger: ContextLedger;
  subconscious: Subconscious;
  evidence: EvidenceChecker;

  vectors: VectorService;
  localSpeech: LocalSpeech;
  stt: Transcriber;
  voiceNotes: VoiceNoteTranscripts;
  planLoginProofs: PlanLoginProofs;
  tools: ToolRegistry;
  mcp: McpServer;
  apps: ConnectorsService;
  devices: DeviceMesh;
  pwa: PwaService;

  ramGate: RamGate;
  turns: RunningTurns;
  dispatcher: Dispatcher;
  workStop: WorkStopSwitch;

  splits: SplitService;
  calendar: CalendarService;
  calendarSources: CalendarSources;
  relogin: Relogin;
  pointers: Later;
  phones: PhoneUse;
  browserRead: BrowserRead;

  people: PeopleService;
  calls: CallService;
  talker: TalkerVoice;
  patterns: PatternStore;
}
