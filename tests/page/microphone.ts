import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, BrowserContext, BrowserContextOptions } from 'playwright-core';
import { soundFile } from '../../runtime/media/audio/wav-file.ts';
import { launchChromium } from '../support/launch-chromium.ts';
import { newProfile } from './browser.ts';

// A page whose microphone says what the test wants:
//
//   say(voice(3), silence(1), voice(2));
//   const page = await openPage(runtime, { profile: await speakingProfile(), route });
//
// Every opening of the microphone takes what was said last, from its start, in real time and once, then is silent.
// One that is opened beside another goes on where that one is: close the first before.

const sampleRate = 48_000;

let speaking: { browser: Promise<Browser>; file: string } | undefined;

function speakingBrowser() {
  if (speaking) return speaking;
  const file = join(mkdtempSync(join(tmpdir(), 'tamsel-microphone-')), 'said.wav');
  const browser = launchChromium(undefined, [`--use-file-for-fake-audio-capture=${file}%noloop`]);
  speaking = { browser, file };
  return speaking;
}

/** Like `newProfile`. The browser's camera shows its moving test picture. */
export async function speakingProfile(options?: BrowserContextOptions): Promise<BrowserContext> {
  return newProfile(options, await speakingBrowser().browser);
}

/** Takes sounds as below. */
export function say(...sounds: Float32Array[]): void {
  sayFile(soundFile(Float32Array.from(sounds.flatMap((sound) => [...sound])), sampleRate));
}

/** A whole WAV file of 16-bit samples, such as a real voice. */
export function sayFile(wav: Uint8Array): void {
  writeFileSync(speakingBrowser().file, wav);
}

let pitch = 130;

/**
 * Sounds like vowels, in syllables. No model hears words in it; all that looks for a voice finds one. Each is another: the
 * runtime knows a recording by its content, and gives two that are equal the same words.
 */
export function voice(seconds: number): Float32Array {
  const hz = pitch++;
  return Float32Array.from({ length: seconds * sampleRate }, (_, at) => {
    const time = at / sampleRate;
    const syllable = 0.6 + 0.4 * Math.sin(2 * Math.PI * 4 * time);
    let sound = 0;
    for (let overtone = 1; overtone <= 12; overtone++) sound += Math.sin(2 * Math.PI * hz * overtone * time) / overtone;
    return 0.2 * syllable * sound;
  });
}

export function silence(seconds: number): Float32Array {
  return new Float32Array(seconds * sampleRate);
}

/**
 * A script for the page. It notes every audio graph and microphone of the page, so that `stillOpen` can name those that were
 * left open, `unplug` end the microphones as the system does, and `silence` take their sound away or give it back.
 */
export const keepTrack = `
  const graphs = [];
  const streams = [];
  AudioContext = class extends AudioContext {
    constructor(options) { super(options); graphs.push(this); }
  };
  const devices = navigator.mediaDevices;
  const open = devices.getUserMedia.bind(devices);
  devices.getUserMedia = async (wanted) => {
    const stream = await open(wanted);
    streams.push(stream);
    return stream;
  };
  const tracks = () => streams.flatMap((stream) => stream.getTracks());
  unplug = () => {
    for (const track of tracks().filter(({ readyState }) => readyState === 'live')) {
      track.stop();
      track.dispatchEvent(new Event('ended'));
    }
  };
  silence = (on) => {
    for (const track of tracks()) {
      Object.defineProperty(track, 'muted', { value: on, configurable: true });
      track.dispatchEvent(new Event(on ? 'mute' : 'unmute'));
    }
  };
  stillOpen = () => [
    ...graphs.filter(({ state }) => state !== 'closed').map(({ state }) => 'a graph ' + state),
    ...tracks().filter(({ readyState }) => readyState === 'live').map(() => 'a microphone'),
  ];
`;

/** A script for the page, whose microphones are silent but for the seconds that `speak` is told. */
export const speakWhenAsked = `
  const Room = AudioContext;
  const mouths = [];
  navigator.mediaDevices.getUserMedia = async () => {
    const room = new Room();
    const mouth = new GainNode(room, { gain: 0 });
    const said = room.createMediaStreamDestination();
    const sound = new OscillatorNode(room, { type: 'sawtooth', frequency: 130 });
    sound.connect(mouth).connect(said);
    sound.start();
    mouths.push(mouth);
    return said.stream;
  };
  speak = (seconds) => {
    for (const { context, gain } of mouths) {
      gain.setValueAtTime(0.3, context.currentTime);
      gain.setValueAtTime(0, context.currentTime + seconds);
    }
  };
`;

/** A script for the page, from which on `levels` tells how loud its microphone hears and its speaker plays. */
export const keepLevels = `
  const ears = {};
  const listen = (name, source) => {
    ears[name] = source.context.createAnalyser();
    connect.call(source, ears[name]);
  };
  const { connect } = AudioNode.prototype;
  const { createMediaStreamSource } = AudioContext.prototype;
  AudioContext.prototype.createMediaStreamSource = function (stream) {
    const source = createMediaStreamSource.call(this, stream);
    listen('heard', source);
    return source;
  };
  const { start } = AudioBufferSourceNode.prototype;
  AudioBufferSourceNode.prototype.start = function (...times) {
    listen('played', this);
    start.apply(this, times);
  };
  levels = () => {
    const [heard, played] = ['heard', 'played'].map((name) => {
      const samples = new Float32Array(1024);
      if (ears[name]?.context.state === 'running') ears[name].getFloatTimeDomainData(samples);
      return Math.max(...samples);
    });
    return { heard, played };
  };
`;
