import { agentCursors } from '../../common/in-page/agent-cursors.ts';
import { pageScript } from '../../common/in-page/page-script.ts';

export interface CursorStep {
  x: number;
  y: number;
  /** Milliseconds from the start. */
  t: number;
  /** Lean in degrees. */
  r: number;
}

/** What the page over a screen offers to this process. */
export interface CursorPage {
  /** `at` is when the motion began, in milliseconds since 1970. */
  drawAt(at: number, id: string, name: string, colour: string, steps: CursorStep[], click: boolean): void;
  gone(id: string): void;
}

/** Runs in the page, from its own source. */
export function installCursorPage(makeCursors: typeof agentCursors): void {
  const cursors = makeCursors();
  const page: CursorPage = {
    drawAt(at, id, name, colour, steps, click) {
      const late = Math.max(0, Date.now() - at);
      const left = steps.filter(({ t }) => t >= late).map((step) => ({ ...step, t: step.t - late }));
      const last = steps.slice(-1).map((step) => ({ ...step, t: 0, r: 0 }));
      cursors.draw(id, name, colour, left.length > 0 ? left : last, click);
    },
    gone: cursors.hide,
  };
  Object.assign(globalThis, page);
}

/** A page that loads nothing from anywhere. */
export function cursorPageAddress(): string {
  const script = pageScript(installCursorPage, agentCursors);
  const policy = "default-src 'none'; script-src 'unsafe-inline'";
  const page = `<!doctype html><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policy}"><title></title><script>${script}</script>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}
