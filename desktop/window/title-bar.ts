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

/** A line lies below the header. */
const height = 47;

export function buttonsLook(shade: Shade, dim: boolean): { ground: string; symbols: string; height: number } {
  return { ...looks[dim ? 'dimmed' : 'normal'][shade], height };
}

export function windowGround(shade: Shade): string {
  return looks.normal[shade].ground;
}
