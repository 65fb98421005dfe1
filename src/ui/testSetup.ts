import { configure } from '@testing-library/react';
import { loadMarkdown } from './kit/markdown/Markdown.tsx';

await loadMarkdown(); // as the app does after its first screen

// A screen is loaded when it first shows, which takes seconds on a busy machine.
configure({ asyncUtilTimeout: 15_000 });
