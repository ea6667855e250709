// Holds one speech model for the runtime, which sends it requests. The library ends its process on some damaged
// models and computes without yielding, so it never runs inside the runtime.
import { createRequire } from 'node:module';

const [modulePath] = process.argv.slice(2);
const require = createRequire(modulePath);
const sampleRate = 16_000;
const vadWindow = 512;

let engine;
let model;

const operations = {
  open() {
    try {
      engine = require(modulePath);
    } catch (error) {
      // The module hides why its native part did not load; loading that part directly tells.
      const system = process.platform === 'win32' ? 'win' : process.platform;
      require(`sherpa-onnx-${system}-${process.arch}/sherpa-onnx.node`);
      throw error;
    }
    if (!engine.OfflineRecognizer) throw new Error('the engine has no offline recognizer');
    return { tagsSounds: Boolean(engine.AudioTagging) };
  },

  async loadRecognizer(settings) {
    model = await engine.OfflineRecognizer.createAsync(settings);
  },

  decode({ samples, language }) {
    const { modelConfig } = model.config;
    if (modelConfig.canary && modelConfig.canary.srcLang !== language) {
      const canary = { ...modelConfig.canary, srcLang: language, tgtLang: language };
      model.setConfig({ ...model.config, modelConfig: { ...modelConfig, canary } });
    }
    return model.decodeAsync(streamOf(samples));
  },

  async loadVoice(settings) {
    model = await engine.OfflineTts.createAsync(settings);
  },

  async generate({ text, sid: asked, speed, steps, language }) {
    const sid = Math.max(0, Math.min(asked, model.numSpeakers - 1));
    const generationConfig = { sid, speed, numSteps: steps, extra: { lang: language } };
    const audio = await model.generateAsync({ text, sid, speed, generationConfig, enableExternalBuffer: false });
    return { samples: audio.samples, sampleRate: audio.sampleRate || model.sampleRate };
  },

  loadDetector({ settings, bufferSeconds }) {
    model = new engine.Vad(settings, bufferSeconds);
  },

  detect({ samples, isLast }) {
    const spans = [];
    const collect = () => {
      for (; !model.isEmpty(); model.pop()) {
        const { start, samples: speech } = model.front(false);
        spans.push({ start, end: start + speech.length });
      }
    };
    for (let at = 0; at < samples.length; at += vadWindow) {
      model.acceptWaveform(samples.slice(at, at + vadWindow));
      collect();
    }
    if (isLast) model.flush();
    collect();
    return spans;
  },

  loadTagger(settings) {
    model = new engine.AudioTagging(settings);
  },

  tag: ({ samples }) => model.compute(streamOf(samples), model.config.topK),
};

function streamOf(samples) {
  const stream = model.createStream();
  stream.acceptWaveform({ samples: samples.slice(), sampleRate });
  return stream;
}

process.on('message', async ({ id, operation, request }) => {
  try {
    process.send({ id, answer: await operations[operation](request) });
  } catch (error) {
    process.send({ id, failure: String(error?.message ?? error) });
  }
});

// An orderly exit during a computation aborts and leaves a core file.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));
