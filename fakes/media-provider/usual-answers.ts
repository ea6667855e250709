import { readFileSync } from 'node:fs';
import { asObject, asText } from '../../common/json.ts';
import type { MediaAnswer, MediaRequest } from './media-provider.ts';

interface Provider {
  key: string;
  baseUrl: string;
  models: string[];
}

/** What each provider answers when all goes well. The files are the samples of the file store's tests. */
export function usualAnswer(
  { method, path, headers, json }: MediaRequest,
  { key, baseUrl, models }: Provider,
): MediaAnswer {
  const route = `${method} ${path.replace(/\?.*/, '')}`;
  // Results lie on another origin, as they do on a provider's content network.
  const cdn = `${baseUrl.replace('127.0.0.1', 'localhost')}/cdn`;
  const file = /^GET \/cdn\/([\w.]+)$/.exec(route)?.[1];
  if (file) return { bytes: sample(file) };
  const keys = [
    headers.authorization?.replace(/^(?:Bearer|Key) /, ''),
    headers['xi-api-key'],
    headers['x-goog-api-key'],
  ];
  if (!keys.includes(key)) return { status: 401 };

  if (route.endsWith('/models')) return { json: { data: models.map((id) => ({ id })) } };
  if (route === 'POST /images/generations') return { json: { data: [{ b64_json: base64('picture.png') }] } };
  if (route === 'POST /audio/speech') return { bytes: sample(`sound.${asText(json.response_format)}`) };
  if (route === 'POST /audio/transcriptions') return { json: { text: 'Hello there.' } };

  if (route === 'GET /user') return {};
  if (/^POST \/(?:text-to-speech\/|sound-generation$|music$)/.test(route)) return { bytes: sample('sound.mp3') };

  if (/^POST \/(?:fal-ai|minimax)\//.test(route)) {
    const job = `${baseUrl}/requests/job-1`;
    return {
      json: { request_id: 'job-1', status_url: `${job}/status`, response_url: job, cancel_url: `${job}/cancel` },
    };
  }
  if (route === 'GET /requests/job-1/status') return { json: { status: 'COMPLETED' } };
  if (route === 'GET /requests/job-1') {
    const at = (name: string) => ({ url: `${cdn}/${name}` });
    return { json: { images: [at('picture.png')], audio: at('sound.mp3'), video: at('film.mp4') } };
  }

  if (route === 'POST /interactions') {
    const blocks = new Map([
      ['image', { type: 'image', data: base64('picture.jpg') }],
      ['audio', { type: 'audio', data: Buffer.alloc(24_000).toString('base64'), mime_type: 'audio/L16' }],
      ['video', { type: 'video', uri: 'https://files.example/v1beta/files/film-1:download' }],
    ]);
    const block = blocks.get(asText(asObject(json.response_format).type)) ?? {
      type: 'audio',
      data: base64('sound.mp3'),
    };
    return { json: { status: 'completed', steps: [{ type: 'model_output', content: [block] }] } };
  }
  if (route === 'GET /files/film-1') return { json: { state: 'ACTIVE' } };
  if (route === 'GET /files/film-1:download') return { status: 302, headers: { location: `${cdn}/film.mp4` } };
  return { status: 404 };
}

function sample(name: string): Buffer {
  return readFileSync(new URL(`../../runtime/media/samples/${name}`, import.meta.url));
}

function base64(name: string): string {
  return sample(name).toString('base64');
}
