const texts = {
  en: 'This browser is too old: nothing can be shown here, but all work is still there. Please open this page with Safari 16 (iPadOS 16), Chrome 111, Edge 111, Firefox 115 or newer.',
  fr: 'Ce navigateur est trop ancien\u00a0: rien ne peut s’afficher ici, mais tout le travail est toujours là. Ouvrez cette page avec Safari 16 (iPadOS 16), Chrome 111, Edge 111, Firefox 115 ou plus récent.',
  it: 'Questo browser è troppo vecchio: qui non si può mostrare nulla, ma tutto il lavoro c’è ancora. Apri questa pagina con Safari 16 (iPadOS 16), Chrome 111, Edge 111, Firefox 115 o più recenti.',
}

/**
 * Takes the place of the program where it can't run: without this, its lists are empty, as if all work were gone. It is
 * written as for the oldest browsers, and asks for what came with the oldest that will do.
 */
export const notice_for_old_browsers = `<script>
      if (![].toSpliced) {
        var texts = ${JSON.stringify(texts)}
        var notice = document.createElement('p')
        notice.setAttribute('role', 'alert')
        notice.style.cssText = 'max-width: 30em; margin: 2em auto; padding: 1em; font: 20px/1.5 sans-serif'
        notice.appendChild(document.createTextNode(texts[(navigator.language || '').slice(0, 2)] || texts.en))
        var app = document.getElementById('app')
        app.parentNode.replaceChild(notice, app)
      }
    </script>`
