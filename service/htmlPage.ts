import { html } from 'hono/html';

export type Content = ReturnType<typeof html>;

/** A page for the author's browser, in the workbench's own clothes. */
export const htmlPage = (title: string, content: Content): Content => html`<!doctype html>
  <html lang="zh-CN" translate="no">
    <head>
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <title>${title}</title>
      <script>
        document.documentElement.classList.toggle('dark', matchMedia('(prefers-color-scheme: dark)').matches);
      </script>
      <link rel="stylesheet" href="/desktop-auth/styles/tokens.css" />
      <link rel="stylesheet" href="/desktop-auth/styles/ui.css" />
      <style>
        main { display: grid; gap: var(--sp-20); width: 320px; margin: 0 auto; padding-top: 22vh; }
        form { display: grid; gap: var(--sp-8); }
        a { text-decoration: none; }
      </style>
    </head>
    <body>
      <main>
        <h1 class="brand-title">${title}</h1>
        ${content}
      </main>
    </body>
  </html>`;
