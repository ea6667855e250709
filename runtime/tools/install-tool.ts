import { dropUndefined } from '../../common/columns.ts';
import { is } from '../../common/fields/is.ts';
import { installBuild } from '../storage/installs/install-build.ts';
import type { InstalledBy } from '../storage/installs/install-record.ts';
import { defineTool } from './define-tool.ts';

export const installTool = defineTool({
  name: 'app.install',
  description:
    'Installs a Tamsel build on this PC the way an update does. Running turns end cleanly and the new version tells me at its start whether it landed; ending Tamsel from a shell would cut them mid-step.',
  fields: {
    installer: is
      .text()
      .about('The installer built from the sources: the Windows setup program, on Linux the AppImage.'),
  },
  category: 'write_system',
  does: 'changes',
  shows: 'inside',
  needs: { gate: 'setup', byOt: ['system.install'] },
  refusedToGuests: 'Only in my own company am I told whether it landed: I install from there.',
  refusedNow: (_, { installer }) => (installer.trim() ? undefined : 'installer is the full path of the Setup .exe.'),
  describe: ({ installer }) => ({
    summary: 'Install a Tamsel build and restart',
    resource: installer,
    reversible: false,
    external: false,
  }),
  async run({ installer }, { services, agent, runId, conversationId, taskId }) {
    const installing = installer.trim();
    const by: InstalledBy = dropUndefined({ agentId: agent.id, runId, conversationId, taskId });
    const { from, to } = await installBuild(services, installing, by);
    const next = 'Tamsel ends this turn, installs and starts again; my next turn hears whether it landed.';
    return dropUndefined({ ok: true, installing, from, to, next });
  },
});
