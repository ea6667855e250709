import { is } from '../../../../common/fields/is.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import type { GenerationKind } from '../generation-kinds.ts';
import { durationRanges, requestLimits, sungLyrics } from '../generation-request.ts';
import { generationTool } from './generation-tool.ts';
import type { StoredAs } from './store-generated.ts';

const name = is.text(80).schema({ minLength: 1 }).maybe().about('File name.');
const promptOf = (about: string) => is.text(requestLimits.prompt).schema({ minLength: 1 }).about(about);
const summaryOf = (verb: string, words: string) => `${verb} "${cutText(words, 60)}"`;

function storedAs(tag: GenerationKind, word: string, madeBy: string, words: string, name = words): StoredAs {
  return {
    name,
    description: `Generated ${word} (${madeBy}): ${cutText(words.trim(), 1500)}`,
    tags: ['generated', tag],
  };
}

const imageTool = generationTool({
  name: 'media.image',
  direct: ['video'],
  kind: 'image',
  description:
    "Makes a real picture with an image model – what I draw in code (SVG, HTML, canvas) is a layout, not a picture. It runs on the image model in Settings, else on the person's ChatGPT plan through Codex, and stores the picture.",
  fields: {
    prompt: promptOf('Subject, style, composition, text in it.'),
    size: is.oneOf(['1024x1024', '1024x1536', '1536x1024', 'auto']).maybe(),
    quality: is.oneOf(['low', 'medium', 'high', 'auto']).maybe(),
    name,
  },
  status: 'creating an image',
  summary: ({ prompt }) => summaryOf('Create image', prompt),
  request: ({ prompt, size, quality }) => ({ prompt, size, quality }),
  stored: ({ prompt, name }, { model }) => storedAs('image', 'image', model, prompt, name),
  extra: ({ meta }) => ({ revisedPrompt: meta?.revisedPrompt }),
});

const speakTool = generationTool({
  name: 'media.speak',
  kind: 'speech',
  description: `Turns up to ${requestLimits.text} characters of text into speech and stores it.`,
  fields: {
    text: is.text(requestLimits.text).schema({ minLength: 1 }),
    voice: is.text(40).maybe().about('Default my voice; the local voice takes 0–9.'),
    format: is.oneOf(['mp3', 'wav', 'opus']).maybe().about('The local voice makes wav.'),
    language: is.text(8).maybe().about("ISO code; default the text's."),
    name,
  },
  status: 'recording speech',
  summary: ({ text }) => summaryOf('Speak', text),
  request: ({ text, voice, format, language }, { services, agent }) => ({
    prompt: '',
    text,
    format,
    language,
    // The record is read again: the agent may have picked its voice in this very turn.
    voice: voice?.trim() || services.agents.get(agent.id)?.voice?.name || agent.voice?.name,
  }),
  stored: ({ text, name }, { model, voice }) =>
    storedAs('speech', 'speech', voice ? `${model}, voice ${voice}` : model, text, name),
  extra: ({ voice, language }) => ({ voice, language }),
});

const musicTool = generationTool({
  name: 'media.music',
  kind: 'music',
  description: 'Creates music or a song from a description and stores it.',
  fields: {
    prompt: promptOf('Style, mood, instruments, tempo, vocal language.'),
    lyrics: is.text(requestLimits.lyrics).maybe().about('Sung; [Verse]/[Chorus] sections work.'),
    durationS: is.number(...durationRanges.music).maybe(),
    instrumental: is.boolean.maybe(),
    name,
  },
  status: 'composing music',
  summary: ({ prompt }) => summaryOf('Create music', prompt),
  request: ({ prompt, lyrics, durationS, instrumental }) => ({ prompt, lyrics, durationS, instrumental }),
  stored: (args, { model }) => storedAs('music', sungLyrics(args) ? 'song' : 'music', model, args.prompt, args.name),
});

const soundTool = generationTool({
  name: 'media.sound',
  kind: 'sound',
  description: 'Creates a sound effect from a description and stores it.',
  fields: {
    prompt: promptOf('e.g. "door creaks open, then a slam".'),
    durationS: is.number(...durationRanges.sound).maybe(),
    loop: is.boolean.maybe().about('true: seamless loop.'),
    name,
  },
  status: 'creating a sound effect',
  summary: ({ prompt }) => summaryOf('Create sound effect', prompt),
  request: ({ prompt, durationS, loop }) => ({ prompt, durationS, loop }),
  stored: ({ prompt, name }, { model }) => storedAs('sound', 'sound effect', model, prompt, name),
});

const videoTool = generationTool({
  name: 'media.video',
  direct: ['video'],
  kind: 'video',
  description: 'Creates a short video clip from a description, in up to a few minutes.',
  fields: {
    prompt: promptOf('Scene, action, camera, style, sound.'),
    durationS: is.number(...durationRanges.video).maybe(),
    aspect: is.oneOf(['16:9', '9:16', '1:1']).maybe(),
    resolution: is.oneOf(['480p', '720p', '1080p']).maybe(),
    imageFileId: is.text().maybe().about('A stored image it starts from.'),
    name,
  },
  status: 'creating a video',
  summary: ({ prompt }) => summaryOf('Create video', prompt),
  request: ({ prompt, durationS, aspect, resolution, imageFileId }) => ({
    prompt,
    durationS,
    aspect,
    resolution,
    imageFileId,
  }),
  stored: ({ prompt, name }, { model }) => storedAs('video', 'video', model, prompt, name),
});

export const generationTools = [imageTool, speakTool, musicTool, soundTool, videoTool];
