import { availableParallelism, freemem, totalmem } from 'node:os';
import type { SystemInfo } from '../../common/records/system-info.ts';
import { countOf } from '../../common/text/cut-text.ts';
import type { KeepAwake } from '../devices/waking/keep-awake.ts';
import { libraryBaseUrl } from '../prompts/library/library-get.ts';
import { readStartNotice } from '../server/notices/start-notice.ts';
import type { RpcExtras } from '../server/rpc/rpc-extras.ts';
import type { Services } from '../services.ts';
import { recordRestartInstall } from '../storage/installs/install-record.ts';
import { emptyWriteAheadLog } from '../storage/log-thread/empty-write-ahead-log.ts';
import type { RuntimeCore } from './build-services.ts';
import type { RestartPause } from './restart-pause.ts';

interface SystemParts {
  core: RuntimeCore;
  restartPause: RestartPause;
  startedAt: number;
  keepAwake: Pick<KeepAwake, 'failure'>;
  /** The door for other devices. */
  peer(): SystemInfo['peer'];
}

/** What the `system` methods tell of this process, and how they make it ready for a restart. */
export function systemExtras(parts: SystemParts): RpcExtras['system'] {
  const memo: StatsMemo = { cpuMs: 0, uptimeMs: 0 };
  return {
    info: () => systemInfo(parts),
    resources: () => systemResources(parts.core, memo),
    restartReadiness: () => restartReadiness(parts.core.services),
    prepareRestart: (...asked) => prepareRestart(parts, ...asked),
  };
}

function systemInfo({ core: { services }, startedAt, keepAwake, peer }: SystemParts): SystemInfo {
  const { version, packaged, sandboxOff } = services.host.app;
  return {
    version,
    platform: process.platform,
    arch: process.arch,
    dataDir: services.paths.data,
    deviceId: services.identity.deviceId,
    deviceName: services.pcs.self()?.name,
    packaged,
    startedAt,
    peer: peer(),
    notice: readStartNotice(services),
    posixShell: services.posixShell.last(),
    sandboxOff,
    awakeFailure: keepAwake.failure,
    noWakeHelper: services.host.ownWindow ? undefined : true,
    library: libraryBaseUrl(services.outside) !== undefined,
  };
}

function systemResources({ services }: RuntimeCore, memo: StatsMemo) {
  const { supervisor } = services;
  const leases = supervisor.leases();
  const now = services.clock.now();
  return {
    freeMemoryMb: Math.round(freemem() / 2 ** 20),
    totalMemoryMb: Math.round(totalmem() / 2 ** 20),
    cpuCount: availableParallelism(),
    heavySlots: services.turns.capacity(),
    heavyInUse: leases.filter(({ kind }) => kind === 'heavy').length,
    queued: services.wakes.pending(),
    processes: leases.map(({ owner, pid, lastActiveAt }) => ({
      kind: owner.split(':')[0],
      pid: pid ?? 0,
      idleMs: now - lastActiveAt,
    })),
    runtime: processStats(memo, services.vectors.stats()),
  };
}

/** The app restarts by itself soon after the person's last touch on this PC. They may be on the phone with an agent. */
function restartReadiness({ turns: running, calls, browsers, tools }: Services): { ready: boolean; reasons: string[] } {
  const turns = running.activity();
  const agents = new Set(turns.filter(({ split }) => !split).map(({ agentId }) => agentId)).size;
  const splits = turns.filter(({ split }) => split).length;
  const reasons: string[] = [];
  if (agents > 0) reasons.push(countOf(agents, 'agent is working', 'agents are working'));
  if (splits > 0) reasons.push(countOf(splits, 'split is running', 'splits are running'));
  const { guestCalls } = tools;
  if (guestCalls > 0)
    reasons.push(countOf(guestCalls, 'step of another PC is running', 'steps of other PCs are running'));
  const talks = calls.log.running().length;
  if (talks > 0) reasons.push(countOf(talks, 'call is running', 'calls are running'));
  const held = browsers.agents().filter((agentId) => browsers.takeovers.active(agentId)).length;
  if (held > 0) reasons.push(countOf(held, "agent's browser is in use", "agents' browsers are in use"));
  return { ready: reasons.length === 0, reasons };
}

async function prepareRestart(
  { core, restartPause }: SystemParts,
  cancel: boolean,
  to?: string,
  why?: string,
): Promise<void> {
  if (cancel) return restartPause.end('cancel', why);
  if (to) recordRestartInstall(core.services, to);
  await restartPause.pause();
  emptyWriteAheadLog(core.services);
}

/** The figures of the previous reading, from which the processor's share is measured. */
interface StatsMemo {
  cpuMs: number;
  uptimeMs: number;
}

/** Of this process alone: the window, browsers and coding agents have others. */
function processStats(memo: StatsMemo, vectors: { workers: number; bytes: number }) {
  const memory = process.memoryUsage();
  const { user, system } = process.cpuUsage();
  const cpuMs = Math.round((user + system) / 1000);
  const uptimeMs = Math.round(process.uptime() * 1000);
  const elapsed = uptimeMs - memo.uptimeMs;
  const cpuPercent = elapsed > 0 ? Math.round(((cpuMs - memo.cpuMs) / elapsed) * 1000) / 10 : 0;
  Object.assign(memo, { cpuMs, uptimeMs });
  return {
    pid: process.pid,
    rssMb: mebibytes(memory.rss),
    heapUsedMb: mebibytes(memory.heapUsed),
    heapTotalMb: mebibytes(memory.heapTotal),
    externalMb: mebibytes(memory.external),
    cpuMs,
    uptimeMs,
    cpuPercent,
    vectorWorkers: vectors.workers,
    vectorIndexMb: mebibytes(vectors.bytes),
  };
}

function mebibytes(bytes: number): number {
  return Math.round((bytes / 2 ** 20) * 10) / 10;
}
