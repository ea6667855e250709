import { killGraceMs } from '../../machine/processes/tree-killer.ts';
import type { Services } from '../services.ts';
import type { NetworkParts } from './build-network.ts';
import type { ShutdownStep } from './run-shutdown-steps.ts';

/**
 * Work stops first, then the ways in, then the children; the database last. A start that failed half-way has
 * built only some of the services.
 */
export function shutdownSteps(services: Partial<Services>, network?: NetworkParts): ShutdownStep[] {
  return [
    { name: 'restart pause', run: () => network?.restartPause.close() },
    { name: 'dispatcher', run: () => services.dispatcher?.stop() },
    { name: 'splits', run: () => services.splits?.dispose() },
    { name: 'subconscious', run: () => services.subconscious?.stop() },
    { name: 'calls', run: () => services.calls?.stop() },
    { name: 'voice notes', run: () => services.voiceNotes?.stop() },
    { name: 'local speech', run: () => services.localSpeech?.stop() },
    { name: 'connected calendars', run: () => services.calendarSources?.stop() },
    { name: 'calendar', run: () => services.calendar?.stop() },
    { name: 'account monitor', run: () => services.accounts?.monitor.stop() },
    { name: 'stopped connections', run: () => network?.stopped.stop() },
    { name: 'sign-ins', run: () => services.accounts?.dispose() },
    { name: 'apps', run: () => services.apps?.stop() },
    { name: 'mcp', run: () => services.mcp?.close() },
    { name: 'scheduler', run: () => services.scheduler?.stop() },
    { name: 'tasks', run: () => services.tasks?.dispose() },
    { name: 'catalog', run: () => services.catalog?.stop() },
    { name: 'public library', run: () => services.library?.close() },
    { name: 'notices', run: () => services.notifications?.stop() },
    { name: 'bridges', run: () => network?.bridges.stop() },
    { name: 'browser', run: () => services.browsers?.close() },
    { name: 'computer', run: () => services.computer?.dispose() },
    { name: 'phone use', run: () => services.phoneUse?.stop() },
    { name: 'pointers', run: () => services.pointers?.stop() },
    { name: 'rpc', run: () => network?.rpc.close() },
    { name: 'device-back wakes', run: () => services.tools?.backWaker.stop() },
    { name: 'devices', run: () => network?.devices.close() },
    { name: 'http', run: () => network?.http.close() },
    { name: 'mesh', run: () => services.devices?.close() },
    { name: 'delivery', run: () => services.delivery?.dispose() },
    { name: 'chats', run: () => services.chats?.dispose() },
    {
      name: 'engines',
      run: () => {
        services.sessionSweeper?.stop();
        return services.engines?.dispose();
      },
    },
    {
      name: 'processes',
      run: (msLeft) => services.supervisor?.killAll(Math.min(killGraceMs, msLeft)),
      mustFinish: true,
    },
    { name: 'media', run: () => services.media?.stop() },
    { name: 'file clean-up', run: () => services.files?.reclaimer.dispose() },
    { name: 'retention', run: () => services.retention?.stop() },
    { name: 'data folder maps', run: () => services.rootMaps?.stop() },
    { name: 'system status', run: () => services.status?.stop() },
    { name: 'memory', run: () => services.knowledge?.stopMemory() },
    { name: 'vectors', run: () => services.vectors?.stop() },
    { name: 'side tabs', run: () => services.sideTabs?.stop() },
    { name: 'secret files', run: () => services.secretFiles?.stop() },
    { name: 'security texts', run: () => services.securityTexts?.close() },
    { name: 'settings file', run: () => services.settings?.close() },
    { name: 'prompt texts', run: () => services.promptTexts?.close() },
    { name: 'avatar copies', run: () => services.avatarMirror?.stop() },
    { name: 'agent core', run: () => services.agentCore?.stop() },
    { name: 'data folder', run: () => services.rootWatcher?.stop() },
    { name: 'database', run: () => services.db?.close() },
  ];
}
