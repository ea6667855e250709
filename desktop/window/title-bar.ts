export type Shade = 'light' | 'dark';

/** The colors of the page's header line. */
const grounds = { dark: '#202020', light: '#f3f3f3' };

/** Under a dialog the buttons are as dark as the page. */
const symbols = {
  normal: { dark: '#afafaf', light: '#5b5c5f' },
  dimmed: { dark: '#464646', light: '#3d3d3f' },
};

export type HeaderLayout = 'compact' | 'columns';

/** The page's header lines, without the border below them. */
const heights = { columns: 47, compact: 51 };

interface ButtonsState {
  shade: Shade;
  dim: boolean;
  layout: HeaderLayout;
}

export function buttonsLook({ shade, dim, layout }: ButtonsState): { symbols: string; height: number } {
  return { symbols: symbols[dim ? 'dimmed' : 'normal'][shade], height: heights[layout] };
}

export function windowGround(shade: Shade): string {
  return grounds[shade];
}
