import { repairMethods } from '../../../common/methods/repair.ts';
import { BootState } from '../../server/boot/boot-state.ts';
import { RepairMode } from '../../server/repair/repair-mode.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { registrar } from '../registrar.ts';

/** Those of companies that run normally. */
const inactive = new WeakMap<Services, RepairMode>();

function repairOf({ services }: RpcContext): RepairMode {
  const repair = services.repair ?? inactive.get(services) ?? inactiveRepair(services);
  if (!services.repair) inactive.set(services, repair);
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

export const registerRepairRpc = registrar(repairMethods, {
  'repair.state': { agent: 'open', secure: true, run: (_, context) => repairOf(context).state() },
  'repair.retry': {
    agent: 'setup',
    secure: true,
    run: (_, context) =>
      repairOf(context)
        .retry()
        .then(() => ({ ok: true })),
  },
  'repair.restore': {
    agent: 'person',
    secure: true,
    run: async ({ id }, context) => ({ ok: true, kept: await repairOf(context).restore(id) }),
  },
  'repair.restoreBackup': {
    agent: 'person',
    secure: true,
    run: async ({ path }, context) => {
      await repairOf(context).restoreBackup(path);
      return { ok: true };
    },
  },
  'repair.releases': {
    agent: 'open',
    secure: true,
    run: ({ page }, context) => repairOf(context).releases(page, context.signal),
  },
  'repair.download': {
    agent: 'person',
    secure: true,
    run: ({ version, asset }, context) => repairOf(context).download(version, asset),
  },
  'repair.startFresh': {
    agent: 'person',
    secure: true,
    run: async ({ folder }, context) => {
      await repairOf(context).startFresh(folder);
      return { ok: true };
    },
  },
  'repair.exportData': {
    agent: 'person',
    secure: true,
    run: (_, context) => repairOf(context).exportData(context.signal),
  },
  'repair.diagnostics': { agent: 'open', secure: true, run: (_, context) => repairOf(context).diagnostics() },
});
