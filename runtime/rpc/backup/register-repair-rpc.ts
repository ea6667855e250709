import type { ParamsOf } from '../../../common/methods/methods.ts';
import { repairMethods } from '../../../common/methods/repair.ts';
import { BootState } from '../../server/boot/boot-state.ts';
import { type RepairMethod, repairAnswers } from '../../server/repair/repair-answers.ts';
import { RepairMode } from '../../server/repair/repair-mode.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { registrar } from '../registrar.ts';

const modes = new WeakMap<Services, RepairMode>();

/** Of a company that runs: there is nothing to repair, and it says so. */
function repairOf(services: Services): RepairMode {
  const repair = modes.get(services) ?? inactiveRepair(services);
  modes.set(services, repair);
  return repair;
}

function inactiveRepair({ paths, host, outside, clock, log, secrets }: Services): RepairMode {
  const journal = new BootState(paths.data, clock);
  return new RepairMode({
    dataDir: paths.data,
    host,
    outside,
    journal,
    log,
    clock,
    mask: (text) => secrets.redact(text),
  });
}

const answer =
  <Name extends RepairMethod>(name: Name) =>
  (params: ParamsOf<Name>, { services, signal }: RpcContext) =>
    repairAnswers[name](repairOf(services), params, signal);

export const registerRepairRpc = registrar(repairMethods, {
  'repair.state': { agent: 'open', secure: true, run: answer('repair.state') },
  'repair.retry': { agent: 'setup', secure: true, run: answer('repair.retry') },
  'repair.restore': { agent: 'person', secure: true, run: answer('repair.restore') },
  'repair.restoreBackup': { agent: 'person', secure: true, run: answer('repair.restoreBackup') },
  'repair.chooseWorkspace': { agent: 'person', secure: true, run: answer('repair.chooseWorkspace') },
  'repair.releases': { agent: 'open', secure: true, run: answer('repair.releases') },
  'repair.download': { agent: 'person', secure: true, run: answer('repair.download') },
  'repair.openWithNewKey': { agent: 'person', secure: true, run: answer('repair.openWithNewKey') },
  'repair.startFresh': { agent: 'person', secure: true, run: answer('repair.startFresh') },
  'repair.exportData': { agent: 'person', secure: true, run: answer('repair.exportData') },
  'repair.diagnostics': { agent: 'open', secure: true, run: answer('repair.diagnostics') },
});
