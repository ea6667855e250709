import { asText } from '../../../common/json.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { callKey } from '../../tools/pipeline/call-journal.ts';
import { FileLedger } from './file-ledger.ts';
import { workFolder } from './work-folder.ts';

/** Follows the journal to know who works on which files, so that agents do not undo each other's work unawares. */
export class WorkPresence {
  readonly ledger: FileLedger;

  constructor(private readonly services: Services) {
    const isRunning = (runId: string) => services.turns.activity().some((live) => live.runId === runId);
    this.ledger = new FileLedger(services.clock, isRunning);
  }

  start(): void {
    const { bus, log } = this.services;
    bus.on('run.item', (item) => guarded(log, 'file touch not noted', () => this.#see(item)));
    bus.on('ids.moved', () => this.ledger.clear());
  }

  realDir(path: string): string {
    return resolveRealPath(path);
  }

  cwdFor(agent: Agent): string {
    return workFolder(this.services, agent.id);
  }

  #see({ kind: itemKind, name = '', data, runId }: RunItem): void {
    const { runs, agents, paths, clock, tools } = this.services;
    const kind = itemKind === 'tool_result' && data.ok === true && tools.get(name)?.touches;
    if (!kind) return;
    const call = runs.itemByKey(callKey({ runId, callId: asText(data.callId) }))?.data;
    const agent = agents.get(runs.get(runId)?.agentId ?? '');
    if (typeof call?.resource !== 'string' || call.deviceId || !agent) return;
    const file = resolveRealPath(call.resource, paths.workspace);
    this.ledger.add({
      kind,
      agentId: agent.id,
      agentName: agent.name,
      file,
      key: pathKey(file),
      at: clock.now(),
      runId,
    });
  }
}
