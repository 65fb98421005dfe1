import { configure } from '@testing-library/react';

// A screen is loaded when it first shows, which takes seconds on a busy machine.
configure({ asyncUtilTimeout: 15_000 });
