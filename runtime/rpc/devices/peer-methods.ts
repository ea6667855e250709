import { FileReceiver } from '../../devices/files/receive-file.ts';
import { showToPeer } from '../../devices/tools/show-to-peer.ts';
import { updateForPeer } from '../../devices/tools/update-this-pc.ts';
import { registerPanePeers } from '../../pane/shares/pane-peers.ts';
import { answerFromPeer } from '../../security/requests/answer-across-pcs.ts';
import type { Services } from '../../services.ts';
import { mergeForPeer } from '../../splits/merge-part.ts';
import { serveToolCalls } from './serve-tool-calls.ts';

/** What people and agents at linked PCs may do on this one. */
export function registerPeerMethods(services: Services): void {
  const { devices: mesh } = services;
  serveToolCalls(services);
  new FileReceiver(services);
  registerPanePeers(services);
  mesh.register('security.answer', (params, caller) => answerFromPeer(services, params, caller));
  mesh.register('computer.preview', (params, caller, signal) => showToPeer(services, params, caller, signal));
  mesh.register('splits.merge', (params, caller) => mergeForPeer(services, params, caller));
  mesh.register('system.update', (_, caller) => updateForPeer(services, caller), { floor: true });
}
