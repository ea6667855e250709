import { expect } from 'vitest';
import type { LiveService } from '../../fakes/live-voice/live-service.ts';
import { newProfile } from './browser.ts';

declare const voiceEnd: {
  answer(offer: string): Promise<string>;
  speak(on: boolean): void;
  /** Whether somebody speaks to it. */
  hears(): boolean;
};

/** The other end of the service's live voices: a browser that speaks and hears in the provider's place. */
export async function providerPage(service: LiveService) {
  const page = await (await newProfile()).newPage();
  // A press lets the page play sound.
  await page.mouse.click(1, 1);
  await page.evaluate(() => {
    const context = new AudioContext();
    const outlet = new MediaStreamAudioDestinationNode(context);
    const mouth = new GainNode(context, { gain: 0 });
    const tone = new OscillatorNode(context, { frequency: 300 });
    tone.connect(mouth).connect(outlet);
    tone.start();
    const ear = new AnalyserNode(context, { fftSize: 2048 });
    const heard = new Float32Array(ear.fftSize);
    Object.assign(globalThis, {
      voiceEnd: {
        async answer(sdp: string) {
          const peer = new RTCPeerConnection();
          for (const track of outlet.stream.getTracks()) peer.addTrack(track, outlet.stream);
          peer.ontrack = ({ streams: [from] }) => {
            if (!from) return;
            Object.assign(new Audio(), { srcObject: from, muted: true });
            context.createMediaStreamSource(from).connect(ear);
          };
          await peer.setRemoteDescription({ type: 'offer', sdp });
          await peer.setLocalDescription();
          while (peer.iceGatheringState !== 'complete') await new Promise((done) => setTimeout(done, 20));
          return peer.localDescription?.sdp;
        },
        speak: (on: boolean) => (mouth.gain.value = on ? 0.5 : 0),
        hears() {
          ear.getFloatTimeDomainData(heard);
          return heard.some((sample) => Math.abs(sample) > 0.02);
        },
      },
    });
  });
  service.answer = (offer) => page.evaluate((sdp) => voiceEnd.answer(sdp), offer);
  return {
    speak: (on: boolean) => page.evaluate((speaks) => voiceEnd.speak(speaks), on),
    hears: (speech: boolean) => expect.poll(() => page.evaluate(() => voiceEnd.hears()), { interval: 50 }).toBe(speech),
  };
}
