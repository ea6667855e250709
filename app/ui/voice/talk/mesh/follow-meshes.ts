import { effect, untracked } from '@preact/signals';
import type { ListedCall } from '../../../../../common/records/call.ts';
import { liveCalls } from '../../../calls/state/call-store.ts';
import { together } from '../../../controls/listen.ts';
import { settingsValue } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { silenceVoices } from '../silence-voices.ts';
import { heardWindows, isVoiceActive, missedPeople, personSpeaks } from '../talk-state.ts';
import { CallMesh } from './call-mesh.ts';
import { WindowSound } from './window-sound.ts';

const publicStun = 'stun:stun.cloudflare.com:3478';

interface RunningMesh {
  /** Another one means that somebody came or left. */
  devices: string;
  refresh(): void;
  stop(): void;
}

/** While this window talks in a call, it hears the other people in it directly. */
export function followMeshes(): void {
  if (!('RTCPeerConnection' in globalThis)) return;
  const running = new Map<string, RunningMesh>();
  const stop = (callId: string) => {
    running.get(callId)?.stop();
    running.delete(callId);
  };
  const follow = (calls: readonly ListedCall[]) => {
    for (const callId of running.keys()) if (!calls.some((call) => call.callId === callId)) stop(callId);
    for (const call of calls) {
      const devices = `${call.holder} ${call.device}`;
      const mesh = running.get(call.callId);
      if (!mesh) running.set(call.callId, { devices, ...startMesh(call) });
      else if (mesh.devices !== devices) {
        mesh.devices = devices;
        mesh.refresh();
      }
    }
  };
  effect(() => {
    const isSpokenIn = ({ state, conversationId }: ListedCall) => state === 'running' && isVoiceActive(conversationId);
    const calls = liveCalls.items.value.filter(isSpokenIn);
    untracked(() => follow(calls));
  });
}

function startMesh({ conversationId, callId }: ListedCall): Omit<RunningMesh, 'devices'> {
  const place = { conversationId, callId };
  let sound: Promise<WindowSound | undefined> | undefined;
  let track: MediaStreamTrack | undefined;
  let stopped = false;
  const names = new Map<string, string>();
  const mesh = new CallMesh({
    iceServers: iceServers(),
    async microphone() {
      sound ??= WindowSound.open();
      const opened = await sound;
      if (stopped) opened?.close();
      else if (opened) {
        track ??= opened.track();
        opened.changed = (next) => {
          track = next;
          mesh.useTrack(next);
        };
      }
      return track;
    },
    send: (to, data) => rpc.call('calls.signal', { ...place, to, data }),
    othersSpeak: (on) => silenceVoices(conversationId, on),
    hears(id, on) {
      const others = [...heardWindows.peek()].filter((one) => one !== id);
      heardWindows.value = new Set(on ? [...others, id] : others);
    },
    misses(id, on) {
      const others = missedPeople.peek().filter((one) => one.id !== id || one.conversationId !== conversationId);
      missedPeople.value = on ? [...others, { conversationId, id, name: names.get(id) ?? '' }] : others;
    },
  });
  const refresh = async () => {
    if (!canCall('calls.peers')) return;
    const found = await rpc.call('calls.peers', place).catch(() => undefined);
    if (!found) return;
    for (const { id, name } of found.peers) names.set(id, name);
    mesh.update(
      found.me,
      found.peers.map(({ id }) => id),
    );
  };
  const unfollow = together(
    rpc.on('calls.signal', (signal) => {
      if (signal.callId === callId && signal.conversationId === conversationId) mesh.receive(signal.from, signal.data);
    }),
    rpc.onOpen(refresh),
  );
  void refresh();
  let spoke = false;
  const untell = personSpeaks.subscribe((speaks) => {
    if (speaks !== spoke) mesh.tellSpeech(speaks);
    spoke = speaks;
  });
  return {
    refresh,
    stop() {
      stopped = true;
      unfollow();
      untell();
      mesh.close();
      void sound?.then((opened) => opened?.close());
    },
  };
}

function iceServers(): RTCIceServer[] {
  const { rtc = true, stun = [publicStun] } = settingsValue.peek()?.devices ?? {};
  return rtc && stun.length > 0 ? [{ urls: stun }] : [];
}
