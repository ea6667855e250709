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
  const services = { clock, log, paths, host, db, kv: new KvStore(db), bus } as Services;
  const supervisor = new ProcessSupervisor({ log, clock });
  try {
    return addServices({ services, supervisor, identity }, options);
  } catch (error) {
    await runShutdownSteps(shutdownSteps({ services, supervisor }), log);
    throw error;
  }
}

/** Builds the services in their fixed order. */
function addServices(core: Omit<RuntimeCore, 'memoryGate'>, options: BuildOptions): RuntimeCore {
  const services = core.services;
  const { clock, log, paths, db, bus } = services;

  services.rootWatcher = new DataFolderWatcher({ root: paths.data, clock, log });
  services.rootWatcher.start();
  services.settings = new SettingsStore({
    kv: services.kv,
    bus,
    clock,
    log,
    dataDir: paths.data,
    watcher: services.rootWatcher,
  });
  const ownerName = () => services.settings.get().profile.name;
  services.numbers = new Numbers({ db, clock, log, bus, paths, ownerName, stampIds: true });

  services.security = notBuilt('security');
  trackSecurityChanges(services);
  watchTheme(paths.data, services.rootWatcher, bus, log);
  watchPages(paths.data, services.rootWatcher, bus);
  services.secrets = notBuilt('secrets');
  services.secretFiles = notBuilt('secretFiles');
  services.files = notBuilt('files');
  services.agy = notBuilt('agy');
  services.texts = notBuilt('texts');
  services.github = notBuilt('github');
  services.prompts = new PromptTexts(join(paths.resources, 'prompts'), log);

  services.org = new AgentsService(services);
  services.wakes = new WakeQueue(db, clock);
  services.runs = new RunService(services);
  services.notifications = new Notifier(services);
  services.chats = new ChatService(services);
  services.chats.ensureCompanyRoom();
  services.delivery = new MessageFlow(services);
  services.tasks = new TaskService(services);
  services.ownership = new Ownership(services);
  services.scheduler = new Scheduler(services, { nextDue: new NextDueFile(paths.data, { log }) });

  services.knowledge = notBuilt('knowledge');
  services.privacy = notBuilt('privacy');
  services.dataLifecycle = notBuilt('dataLifecycle');
  services.skills = notBuilt('skills');
  services.agentCore = new AgentCore(services);
  guarded(log, 'agent folders not started', () => services.agentCore.start());
  services.rootMaps = notBuilt('rootMaps');
  services.status = new StatusWriter(services);
  services.status.start();
  services.modes = new ModesStore(services);

  services.accounts = notBuilt('accounts');
  services.engines = createEngines({ fake: options.fakeEngine, security: () => services.security });
  services.catalog = notBuilt('catalog');
  services.router = notBuilt('router');
  services.decisions = notBuilt('decisions');
  services.spend = notBuilt('spend');
  services.context = notBuilt('context');
  services.workPresence = notBuilt('workPresence');
  services.usage = notBuilt('usage');
  services.ledger = notBuilt('ledger');
  services.subconscious = notBuilt('subconscious');
  services.evidence = new EvidenceChecker();

  services.vectors = notBuilt('vectors');
  services.stt = notBuilt('stt');
  services.tools = notBuilt('tools');
  services.mcp = notBuilt('mcp');
  services.apps = notBuilt('apps');
  services.devices = notBuilt('devices');

  const memoryGate = buildMemoryGate(services);

  services.memoryWaits = () => memoryGate.state();
  services.dispatcher = new Dispatcher(services, { memoryGate, chooseRoute });

  services.splits = notBuilt('splits');
  services.calendar = notBuilt('calendar');
  services.calendarSources = notBuilt('calendarSources');
  services.relogin = notBuilt('relogin');
  services.pointers = notBuilt('pointers');
  services.phones = notBuilt('phones');
  services.browserRead = notBuilt('browserRead');

  setupPeople(services);
  services.calls = notBuilt('calls');
  services.talker = notBuilt('talker');
  setupPatterns(services);

  return { ...core, memoryGate };
}
