import { dropUndefined } from '../../../common/columns.ts';
import type { Ability } from '../../../common/records/ability.ts';
import type { SetupAction } from '../../../common/records/model-use-entry.ts';
import type { GenerationKind } from '../../media/making/generation-kinds.ts';
import type { Services } from '../../services.ts';
import { type AbilityFacts, abilityFacts } from './ability-facts.ts';

const wavOnly = 'WAV recordings only until the app can decode other formats';
const elevenLabs = needs('elevenlabs', 'Needs a key – ElevenLabs has a free plan');
const noVision = needs('models', 'No connected model sees images');
const notHere: Verdict = { state: 'off', note: 'Not available here' };

const waysToMake: Record<GenerationKind, Verdict> = {
  image: needs('fal', 'Sign in to Codex with a ChatGPT plan, or add a key – fal.ai is the cheapest'),
  speech: elevenLabs,
  music: elevenLabs,
  sound: elevenLabs,
  video: needs('fal', 'Needs a key – fal.ai is the cheapest (pay per use)'),
};

/** What the company can do right now beyond chatting. It writes nothing and starts no download. */
export function abilitiesReport(services: Services): Ability[] {
  return abilitiesOf(abilityFacts(services, process.platform));
}

type Verdict = Omit<Ability, 'id'>;

export function abilitiesOf(facts: AbilityFacts): Ability[] {
  const abilities: Ability[] = [
    { id: 'hear-speech', ...hearSpeech(facts) },
    { id: 'hear-sounds', ...hearSounds(facts) },
    { id: 'see-images', ...(facts.vision ? ready(facts.vision) : noVision) },
    { id: 'see-video', ...seeVideo(facts) },
    { id: 'use-web', ...(facts.web ? ready('Built-in browser') : notHere) },
    { id: 'use-pc', ...(facts.pc ? ready('Built-in PC control') : notHere) },
    { id: 'speak', ...make(facts, 'speech') },
    { id: 'make-images', ...make(facts, 'image') },
    { id: 'make-music', ...make(facts, 'music') },
    { id: 'make-sounds', ...make(facts, 'sound') },
    { id: 'make-video', ...make(facts, 'video') },
  ];
  return abilities.map(dropUndefined<Ability>);
}

function hearSpeech(facts: AbilityFacts): Verdict {
  const { engine, stt, sttInstalled, sttRecommended, listener } = facts;
  const service = facts.sttLogin ?? facts.sttService;
  if (engine && stt) return { ...ready(`${stt.label} on this PC`), note: facts.hostDecodes ? undefined : wavOnly };
  if (engine && sttInstalled) {
    const note = `${sttInstalled.label} is downloaded but not in use`;
    return { state: 'setup', source: service, action: download(sttInstalled.id, 'Use'), note };
  }
  if (service) return ready(service);
  if (engine && sttRecommended) {
    const note = `Download ${sttRecommended.label} (${sttRecommended.sizeMb} MB) for accurate dictation`;
    return { state: 'setup', source: listener, action: download(sttRecommended.id), note };
  }
  if (listener) return ready(listener);
  const reason = stt ? `${stt.label} cannot run on this PC` : 'The local speech engine cannot run here';
  return needs('groq', `${reason} – Groq has a free transcription key`);
}

function hearSounds({ listener, engine, tagger, hostDecodes }: AbilityFacts): Verdict {
  if (listener) return ready(listener);
  if (!engine) return needs('google', 'Needs a model that hears audio – a Gemini key');
  const note = hostDecodes ? undefined : wavOnly;
  if (tagger) return { ...ready('CED Mini on this PC'), note };
  return { ...ready('CED Mini on this PC (downloads on first use, 48 MB)'), action: download('ced-mini'), note };
}

function seeVideo(facts: AbilityFacts): Verdict {
  if (!facts.hostFrames) return { state: 'off', note: 'Needs the desktop app (it takes the frames)' };
  if (!facts.vision) return noVision;
  const hears = facts.hostDecodes && hearSpeech(facts).state === 'ready';
  return ready(`${facts.vision} · ${hears ? 'frames and spoken words' : 'frames only – no spoken words yet'}`);
}

function make(facts: AbilityFacts, kind: GenerationKind): Verdict {
  const maker = facts.make[kind];
  if (!maker) return waysToMake[kind];
  if (maker === 'off') return needs('routing', 'Turned off in settings.json');
  if ('source' in maker) return ready(maker.source);
  const { downloaded, offer } = maker.localVoice;
  if (downloaded) return ready('Local voice on this PC');
  const size = offer?.sizeMb ? `, ${offer.sizeMb} MB` : '';
  return { ...ready(`Local voice (downloads on first use${size})`), action: offer && download(offer.id) };
}

function ready(source: string): Verdict {
  return { state: 'ready', source };
}

function needs(target: string, note: string): Verdict {
  return { state: 'off', action: { kind: 'ai', label: 'Set up with AI', target }, note };
}

function download(target: string, label = 'Download'): SetupAction {
  return { kind: 'download-model', label, target };
}
