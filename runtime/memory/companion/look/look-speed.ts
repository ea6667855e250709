import { isFastEnough } from '../../../models/routing/helper/fast-helper-choice.ts';
import type { Services } from '../../../services.ts';

const maxSamples = 20;

/** Knows how fast each model has answered looks, and so whether a turn can afford to wait for one. */
export class LookSpeed {
  /** By model, in milliseconds. */
  readonly #recent = new Map<string, number[]>();
  /** The model that answered last. */
  #lane = '';

  constructor(private readonly services: Pick<Services, 'router'>) {}

  pace(): 'wait' | 'beside' {
    const { away } = this.services.router.helperWatch;
    const median = upperMedian(this.#recent.get(away ?? this.#lane));
    return (median === undefined ? !away : isFastEnough(median)) ? 'wait' : 'beside';
  }

  /** One fast answer of a slow model wipes its past. */
  took(ms: number, model?: string): void {
    this.#lane = model || this.#lane;
    const before = this.#recent.get(this.#lane) ?? [];
    const recovered = !isFastEnough(upperMedian(before)) && isFastEnough(ms);
    const samples = recovered ? [ms] : [...before, ms].slice(-maxSamples);
    this.#recent.set(this.#lane, samples);
    this.services.router.helperWatch.medians.set(this.#lane, upperMedian(samples) ?? ms);
  }
}

function upperMedian(samples: number[] = []): number | undefined {
  return samples.toSorted((a, b) => a - b)[Math.floor(samples.length / 2)];
}
