import { postJson, readSpec, TaskFailure } from './ask-job.ts';
import { type AudioSpec, decodeAudio } from './decode-audio.ts';
import { type ImageSpec, prepareImage } from './prepare-image.ts';
import { type KeyframesSpec, takeKeyframes } from './take-keyframes.ts';

async function runMediaTask(): Promise<void> {
  let reason = 'decode';
  const step = (next: string) => {
    reason = next;
  };
  try {
    const spec = await readSpec<KeyframesSpec | AudioSpec | ImageSpec>();
    if (spec.task === 'keyframes') await takeKeyframes(spec, step);
    else if (spec.task === 'audio') await decodeAudio(spec, step);
    else if (spec.task === 'image') await prepareImage(spec, step);
    else throw new TaskFailure('decode');
  } catch (error) {
    await postJson('fail', { reason: error instanceof TaskFailure ? error.reason : reason }).catch(() => {});
  }
}

void runMediaTask();
