export type Shade = 'light' | 'dark';

/** The buttons take the color of the header line that they stand in. Under a dialog they are as dark as the page. */
const looks = {
  normal: {
    dark: { ground: '#202020', symbols: '#afafaf' },
    light: { ground: '#f3f3f3', symbols: '#5b5c5f' },
  },
  dimmed: {
    dark: { ground: '#0d0d0d', symbols: '#464646' },
    light: { ground: '#a2a2a2', symbols: '#3d3d3f' },
  },
};

export type HeaderLayout = 'compact' | 'columns';

/** The page's header lines, without the border below them. */
const heights = { columns: 47, compact: 51 };

interface ButtonsState {
  shade: Shade;
  dim: boolean;
  layout: HeaderLayout;
}

export function buttonsLook({ shade, dim, layout }: ButtonsState): { ground: string; symbols: string; height: number } {
  return { ...looks[dim ? 'dimmed' : 'normal'][shade], height: heights[layout] };
}

export function windowGround(shade: Shade): string {
  return looks.normal[shade].ground;
}
