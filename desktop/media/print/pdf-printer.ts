import { maxPrintChars } from '../../../common/desktop/print-limit.ts';
import { shellAddress } from '../../../common/desktop/shell-addresses.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { PageAnswer, PageRequest } from '../../platform/shell.ts';
import { appCloses, type WorkerOptions, WorkerWindow } from '../workers/worker-window.ts';

const limits = {
  bytes: 100_000_000,
  waiting: 3,
  jobMs: 2 * minuteMs,
};

const headers = {
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  'X-DNS-Prefetch-Control': 'off',
  'Content-Type': 'text/html; charset=utf-8',
  'Content-Security-Policy':
    "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; base-uri 'none'; form-action 'none'",
};

interface Print {
  url: string;
  html: string;
  fail(error: Error): void;
}

/** Prints documents to PDF in an unseen page that runs no scripts and loads nothing from elsewhere. */
export class PdfPrinter {
  readonly #window: WorkerWindow;
  #lastNumber = 0;
  #running?: Print;

  constructor(options: WorkerOptions) {
    this.#window = new WorkerWindow(options, {
      serve: this.serve,
      openFailed: 'No PDF can be made: the print window did not open.',
      gone: () => this.#running?.fail(new OstrelError('internal', 'The page could not be printed: its window closed.')),
    });
  }

  readonly serve = async ({ url }: PageRequest): Promise<PageAnswer> =>
    url === this.#running?.url ? { status: 200, headers, body: this.#running.html } : { status: 404 };

  /** For an agent, who reads what is wrong. */
  async print(html: string): Promise<Uint8Array> {
    if (html.length > maxPrintChars) throwBadRequest('Invalid html.');
    if (this.#window.pending > limits.waiting) {
      throw new OstrelError('conflict', 'Too many pages are waiting to be printed. Try again in a moment.');
    }
    const pdf = await this.#window.enqueue(() => this.#print(html));
    if (pdf.length <= limits.bytes) return pdf;
    const sizes = `${Math.ceil(pdf.length / 1_000_000)} MB; the limit is ${limits.bytes / 1_000_000} MB`;
    return throwBadRequest(`The PDF is too large (${sizes}). Use fewer or smaller pictures and print again.`);
  }

  dispose(): void {
    this.#window.dispose();
    this.#running?.fail(appCloses());
  }

  async #print(html: string): Promise<Uint8Array> {
    const { timers } = this.#window;
    let timer: unknown;
    const failure = new Promise<never>((_, fail) => {
      this.#running = { url: shellAddress('ot-file', 'print', `/job/${++this.#lastNumber}`), html, fail };
      timer = timers.set(() => fail(new OstrelError('timeout', 'Printing the page took too long.')), limits.jobMs);
    });
    try {
      return await Promise.race([this.#load(), failure]);
    } finally {
      timers.clear(timer);
      this.#running = undefined;
      this.#window.close();
    }
  }

  async #load(): Promise<Uint8Array> {
    const window = await this.#window.window();
    try {
      await window.load(this.#running?.url ?? '');
      return await window.pdf();
    } catch {
      throw new OstrelError('internal', 'The page could not be printed.');
    }
  }
}
