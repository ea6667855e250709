import { asObjects, isPlainObject } from '../../../../../common/json.ts';
import { generationKinds } from '../../generation-kinds.ts';
import { failedIn, fallbackUnavailable } from '../../http/error-marks.ts';
import { mediaTypeOf } from '../../media-types.ts';
import { listedKind, providerBaseUrl, providerKeyHeader } from '../adapter-steps.ts';
import { fetchResultFile } from '../fetch-result-file.ts';
import type { MediaAdapter } from '../media-adapter.ts';
import { falFamily } from './fal-families.ts';
import { runFalJob } from './fal-queue.ts';

export const falAdapter: MediaAdapter = {
  provider: 'fal',

  kinds(model) {
    const kind = listedKind('fal', model) ?? falFamily(model)?.kind;
    return kind ? [kind] : [];
  },

  estimateUsd(kind, request, model) {
    const family = falFamily(model);
    return family?.kind === kind ? family.usd(request) : undefined;
  },

  async generate(kind, request, target, call) {
    const { what } = generationKinds[kind];
    const { model } = target;
    const family = falFamily(model);
    if (family?.kind !== kind) throw fallbackUnavailable(`${model} makes no ${kind} on fal.ai.`);
    const endpoint = request.image ? model.replace(/\/text-to-video$/, '/image-to-video') : model;
    const { jobId, output } = await runFalJob(call, {
      what,
      base: providerBaseUrl(target, what),
      endpoint,
      input: family.input(request),
      headers: await providerKeyHeader(target, 'Key'),
    });
    const { has_nsfw_concepts: blocked, images, video, audio } = output;
    if (kind === 'image' && Array.isArray(blocked) && blocked[0] === true) {
      throw failedIn('answered', `${what} on fal.ai was blocked by its safety checker. Rephrase the prompt.`);
    }
    const file = kind === 'image' ? asObjects(images)[0] : kind === 'video' ? video : audio;
    if (!isPlainObject(file)) throw failedIn('answered', `${what} on fal.ai returned no file.`);
    const { raw, type } = await fetchResultFile(call, file.url, kind);
    const declared = typeof file.content_type === 'string' ? file.content_type : type;
    return { bytes: raw, ...mediaTypeOf(raw, declared, kind), meta: { model: endpoint, jobId } };
  },
};
