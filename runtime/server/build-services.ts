import { join } from 'node:path';
import { errorText } from '../../common/errors.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import type { DeviceIdentity } from '../devices/device-identity.ts';
import { createEngines } from '../engines/engine-registry.ts';
import { notBuilt } from '../not-built.ts';
import { Numbers } from '../numbers/numbers.ts';
import { AgentsService } from '../org/agents/agents-service.ts';
import { ChatService } from '../org/chats/chat-service.ts';
import { MessageFlow } from '../org/delivery/message-flow.ts';
import { ModesStore } from '../org/modes/modes-store.ts';
import { setupPeople } from '../org/people/setup-people.ts';
import { AgentCore } from '../prompts/agent-core/agent-core.ts';
import { PromptTexts } from '../prompts/texts/prompt-texts.ts';
import { DataFolderWatcher } from '../prompts/watcher/data-folder-watcher.ts';
import { trackSecurityChanges } from '../security/changes/track-security-changes.ts';
import { watchPages } from '../storage/custom/pages.ts';
import { watchTheme } from '../storage/custom/theme.ts';
import type { DataPaths } from '../storage/data-paths.ts';
import { EventBus } from '../storage/event-bus.ts';
import { KvStore } from '../storage/kv-store.ts';
import { guarded, type Log } from '../storage/log/log.ts';
import { ProcessSupervisor } from '../storage/processes/process-supervisor.ts';
import { SettingsStore } from '../storage/settings/settings-store.ts';
import { NextDueFile } from '../tasks/schedules/next-due-file.ts';
import { Scheduler } from '../tasks/schedules/scheduler.ts';
import { WakeQueue } from '../tasks/wakes/wake-queue.ts';
import { EvidenceChecker } from '../tasks/watch/evidence/evidence-checker.ts';
import { Ownership } from '../tasks/watch/ownership.ts';
import { TaskService } from '../tasks/work/task-service.ts';
import { chooseRoute } from '../turns/choose-route.ts';
import { Dispatcher } from '../turns/dispatcher.ts';
import { RunService } from '../turns/journal/run-service.ts';
import { setupPatterns } from './first-run/patterns/setup-patterns.ts';
import { buildMemoryGate } from './memory/build-memory-gate.ts';
import type { MemoryGate } from './memory/memory-gate.ts';
import { Notifier } from './notifier/notifier.ts';
import { openCompanyData } from './open-company-data.ts';
import type { Services } from './services.ts';
import { runShutdownSteps } from './start/run-shutdown-steps.ts';
import { shutdownSteps } from './start/shutdown-steps.ts';
import { StatusWriter } from './status/status-writer.ts';

export interface BuildOptions {
  host: Services['host'];
  paths: DataPaths;
  log: Log;
  version: string;
  fakeEngine: boolean;
  launchToken: string;
  clock?: Clock;
}

/** The container, and the parts that start-up and shutdown drive directly. */
export interface RuntimeCore {
  services: Services;
  supervisor: ProcessSupervisor;
  memoryGate: MemoryGate;
  identity: DeviceIdentity;
}

/** A failure stops what was built by then, and closes the data file. */
export async function buildServices(options: BuildOptions): Promise<RuntimeCore> {
  const { host, paths, log, clock = systemClock } = options;

  const { db, identity } = await openCompanyData(options, clock);

  const bus = new EventBus((error, event) => log.warn('bus listener failed', { event, error: errorText(error) }));
  const s = { clock, log, paths, host, db, kv: new KvStore(db), bus } as Services;
  const supervisor = new ProcessSupervisor({ log, clock });
  try {
    return addServices({ services: s, supervisor, identity }, options);
  } catch (error) {
    await runShutdownSteps(shutdownSteps({ services: s, supervisor }), log);
    throw error;
  }
}

/** Builds the services in their fixed order. */
function addServices(core: Omit<RuntimeCore, 'memoryGate'>, options: BuildOptions): RuntimeCore {
  const s = core.services;
  const { clock, log, paths, db, bus } = s;

  s.rootWatcher = new DataFolderWatcher({ root: paths.data, clock, log });
  s.rootWatcher.start();
  s.settings = new SettingsStore({ kv: s.kv, bus, clock, log, dataDir: paths.data, watcher: s.rootWatcher });
  const ownerName = () => s.settings.get().profile.name;
  s.numbers = new Numbers({ db, clock, log, bus, paths, ownerName, stampIds: true });

  s.security = notBuilt('security');
  trackSecurityChanges(s);
  watchTheme(paths.data, s.rootWatcher, bus, log);
  watchPages(paths.data, s.rootWatcher, bus);
  s.secrets = notBuilt('secrets');
  s.secretFiles = notBuilt('secretFiles');
  s.files = notBuilt('files');
  s.agy = notBuilt('agy');
  s.texts = notBuilt('texts');
  s.github = notBuilt('github');
  s.prompts = new PromptTexts(join(paths.resources, 'prompts'), log);

  s.org = new AgentsService(s);
  s.wakes = new WakeQueue(db, clock);
  s.runs = new RunService(s);
  s.notifications = new Notifier(s);
  s.chats = new ChatService(s);
  s.chats.ensureCompanyRoom();
  s.delivery = new MessageFlow(s);
  s.tasks = new TaskService(s);
  s.ownership = new Ownership(s);
  s.scheduler = new Scheduler(s, { nextDue: new NextDueFile(paths.data, { log }) });

  s.knowledge = notBuilt('knowledge');
  s.privacy = notBuilt('privacy');
  s.dataLifecycle = notBuilt('dataLifecycle');
  s.skills = notBuilt('skills');
  s.agentCore = new AgentCore(s);
  guarded(log, 'agent folders not started', () => s.agentCore.start());
  s.rootMaps = notBuilt('rootMaps');
  s.status = new StatusWriter(s);
  s.status.start();
  s.modes = new ModesStore(s);

  s.accounts = notBuilt('accounts');
  s.engines = createEngines({ fake: options.fakeEngine, security: () => s.security });
  s.catalog = notBuilt('catalog');
  s.router = notBuilt('router');
  s.decisions = notBuilt('decisions');
  s.spend = notBuilt('spend');
  s.context = notBuilt('context');
  s.workPresence = notBuilt('workPresence');
  s.usage = notBuilt('usage');
  s.ledger = notBuilt('ledger');
  s.subconscious = notBuilt('subconscious');
  s.evidence = new EvidenceChecker();

  s.vectors = notBuilt('vectors');
  s.stt = notBuilt('stt');
  s.tools = notBuilt('tools');
  s.mcp = notBuilt('mcp');
  s.apps = notBuilt('apps');
  s.devices = notBuilt('devices');

  const memoryGate = buildMemoryGate(s);

  s.memoryWaits = () => memoryGate.state();
  s.dispatcher = new Dispatcher(s, { memoryGate, chooseRoute });

  s.splits = notBuilt('splits');
  s.calendar = notBuilt('calendar');
  s.calendarSources = notBuilt('calendarSources');
  s.relogin = notBuilt('relogin');
  s.pointers = notBuilt('pointers');
  s.phones = notBuilt('phones');
  s.browserRead = notBuilt('browserRead');

  setupPeople(s);
  s.calls = notBuilt('calls');
  s.talker = notBuilt('talker');
  setupPatterns(s);

  return { ...core, memoryGate };
}
