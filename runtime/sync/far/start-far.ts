import type { Services } from '../../services.ts';
import { takeModelStep } from './agent-models.ts';
import { LiveWorkMirror } from './live/live-work-mirror.ts';
import { servePath } from './paths/serve-paths.ts';

/** What the person sees and does here with their other PCs. Gives what ends it. */
export function startFar(services: Services): () => void {
  const { devices, tabPositions, sync } = services;
  devices.register('files.path', (request, pc, signal) => servePath(services, request, pc, signal));
  devices.register('agents.models', (step) => takeModelStep(services, step));
  devices.register('tabs.position', (position, pc) => tabPositions.receive(position, pc));
  const mirror = new LiveWorkMirror(services);
  const leave = sync.links.join({ online: (id) => mirror.linkUp(id), offline: (id) => mirror.linkDown(id) });
  return () => {
    leave();
    mirror.stop();
  };
}
