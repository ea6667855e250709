// Stands in for the speech library, whose models cannot be had in a test. A model's file says how it behaves:
// "exit" ends the process as a model of another kind does, "broken" fails to load, and "crash" dies in its first job.
const { readFileSync } = require('node:fs');

class Model {
  constructor(config, file) {
    this.config = config;
    this.manner = readFileSync(file, 'utf8');
    if (this.manner === 'exit') process.exit(255);
    if (this.manner === 'broken') throw new Error('Failed to load the model');
  }

  createStream() {
    if (this.manner === 'crash') process.exit(134);
    return {
      acceptWaveform({ samples }) {
        this.samples = samples;
      },
    };
  }
}

/** Hears how long the sound is, and in which language it listens. */
class OfflineRecognizer extends Model {
  static async createAsync(config) {
    return new OfflineRecognizer(config, config.modelConfig.tokens);
  }

  setConfig(config) {
    this.config = config;
  }

  async decodeAsync({ samples }) {
    const language = this.config.modelConfig.canary?.srcLang ?? 'any';
    const text = `Heard ${Math.round(samples.length / 16_000)} s in ${language} .`;
    return { text, tokens: ['▁He', 'ard'], timestamps: [0, 0.5] };
  }
}

/** Speaks 10 ms for each character, as loud as a tenth of the speaker's number. It never finishes "Hang". */
class OfflineTts extends Model {
  numSpeakers = 10;
  sampleRate = 44_100;

  static async createAsync(config) {
    return new OfflineTts(config, config.model.supertonic.ttsJson);
  }

  async generateAsync({ text, generationConfig }) {
    if (text === 'Hang') await new Promise(() => {});
    return { samples: new Float32Array(441 * text.length).fill(generationConfig.sid / 10) };
  }
}

/** Loud sound is a dog, soft sound is speech. */
class AudioTagging extends Model {
  constructor(config) {
    super(config, config.model.ced);
  }

  compute({ samples }) {
    const level = samples[samples.length / 2];
    return level === 0 ? [] : [{ name: level > 0.5 ? 'Dog' : 'Speech', prob: 0.9 }];
  }
}

module.exports = { OfflineRecognizer, OfflineTts, AudioTagging };
