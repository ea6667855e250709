// A page of nothing but a prompter, for the tests that try it in a browser.
import '../../tokens.css';
import '../../base.css';
import { render } from 'preact';
import { watchCompactLayout } from '../../foundation/layout.ts';
import { Prompter, type PrompterProps } from './prompter.tsx';

interface Shown extends Omit<PrompterProps, 'words'> {
  heard: string;
  wpm?: number;
}

const show = ({ heard, wpm, ...props }: Shown) => {
  const page = document.querySelector('#app');
  if (page) render(<Prompter {...props} words={{ text: heard, wpm }} />, page);
};

watchCompactLayout();
Object.assign(globalThis, { showPrompter: show });
