/** zod tries to generate code while records are declared, which the page's security policy refuses and reports. */
import { z } from 'zod';

z.config({ jitless: true });
