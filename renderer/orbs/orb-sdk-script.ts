/**
 * Runs in the page of every orb, before the orb's own code, and defines `tarvio` there. Every call becomes a message to the
 * panel, which asks the app.
 */
export const ORB_SDK_SCRIPT = `<script>(() => {
  const post = (message) => parent.postMessage(message, '*')
  if (window.tarvio) return post({ type: 'orb_sdk_ready' })

  const pending = new Map()
  let lastId = 0
  let cronFires = []

  function request(namespace, method, params = {}) {
    const id = ++lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        pending.delete(id)
        reject(new Error('Request timed out: ' + namespace + '.' + method))
      }, 30000)
      pending.set(id, { resolve, reject, timer })
      post({ type: 'orb_sdk_request', id, namespace, method, params })
    })
  }

  function settle({ id, result, error }) {
    const { resolve, reject, timer } = pending.get(id)
    clearTimeout(timer)
    pending.delete(id)
    if (error) reject(new Error(error))
    else resolve(result)
  }

  async function callTool({ toolCallId, toolName, args }) {
    const answer = (result) => post({ type: 'orb_tool_result', toolCallId, result })
    const handlers = tarvio._toolHandlers
    if (!Object.hasOwn(handlers, toolName)) return answer({ error: 'No handler registered for tool: ' + toolName })
    try {
      answer(await handlers[toolName](args ?? {}))
    } catch (error) {
      answer({ error: error ? error.message || String(error) : 'Unknown error' })
    }
  }

  addEventListener('message', (event) => {
    const { source, data } = event
    if (source !== parent || !data) return
    if (data.type === 'cron_job_fire') {
      const orbId = window.tarvio?._orbId
      if (orbId && (!data.orbId || data.orbId === orbId)) return
      if (!orbId && cronFires.length < 100) cronFires.push(data)
      event.stopImmediatePropagation()
    } else if (data.type === 'orb_sdk_response') {
      if (pending.has(data.id)) settle(data)
    } else if (data.type === 'orb_tool_call') {
      callTool(data)
    } else if (data.type === 'orb_theme_update') {
      document.documentElement.setAttribute('data-theme', data.theme)
      tarvio._onThemeChange?.(data.theme)
    }
  })

  window.tarvio = {
    _toolHandlers: {},
    _onThemeChange: null,
    _orbId: null,
    storage: {
      get: (key) => request('storage', 'get', { key }),
      set: (key, value) => request('storage', 'set', { key, value }),
      delete: (key) => request('storage', 'delete', { key }),
      list: () => request('storage', 'list'),
    },
    db: {
      exec: (sql) => request('db', 'exec', { sql }),
      query: (sql, params = []) => request('db', 'query', { sql, params }),
      run: (sql, params = []) => request('db', 'run', { sql, params }),
    },
    network: { fetch: (url, options = {}) => request('network', 'fetch', { url, options }) },
    ai: {
      chat: (messages, options = {}) => request('ai', 'chat', { messages, options }),
      chatStream: (messages, options = {}) => request('ai', 'chat', { messages, options }),
      spawnAgents: (agents, options = {}) => request('ai', 'spawnAgents', { agents, options }),
    },
    ml: {
      run: (task, input, options = {}) => request('ml', 'run', { task, input, options }),
      embed: (text, model) => request('ml', 'embed', { text, model }),
      classify: (text, model) => request('ml', 'classify', { text, model }),
      summarize: (text, { maxLength, minLength } = {}) => request('ml', 'summarize', { text, maxLength, minLength }),
      unload: (cacheKey) => request('ml', 'unload', { cacheKey }),
    },
    vectors: {
      ingest: (documents, table) => request('vectors', 'ingestWithAutoEmbed', { documents, table }),
      search: (query, topK, table) => request('vectors', 'searchWithAutoEmbed', { query, topK, table }),
      ingestRaw: (records, table) => request('vectors', 'ingest', { records, table }),
      searchRaw: (vector, topK, table) => request('vectors', 'search', { vector, topK, table }),
    },
    cron: {
      schedule: (jobId, expression, action) => request('cron', 'schedule', { jobId, expression, action }),
      cancel: (jobId) => request('cron', 'cancel', { jobId }),
      list: () => request('cron', 'list'),
    },
    connectors: {
      list: () => request('connectors', 'list'),
      getToken: (connectorId) => request('connectors', 'getToken', { connectorId }),
      isConnected: (connectorId) => request('connectors', 'isConnected', { connectorId }),
      requestConnection: (connectorId) => request('connectors', 'requestConnection', { connectorId }),
    },
    clipboard: {
      read: () => request('clipboard', 'read'),
      write: (text) => request('clipboard', 'write', { text }),
    },
    notifications: {
      send: (title, body, options = {}) => request('notifications', 'send', { title, body, options }),
    },
    screen: { capture: () => request('screen', 'capture') },
    browser: { automate: (actions, options = {}) => request('browser', 'automate', { actions, options }) },
    image: {
      process: (imageBase64, operations = []) => request('image', 'process', { imageBase64, operations }),
    },
    orbs: {
      list: () => request('orbs', 'list'),
      callTool: (orbId, toolName, args = {}) => request('orbs', 'callTool', { orbId, toolName, args }),
    },
    tools: {
      register(name, handler) {
        tarvio._toolHandlers[name] = handler
      },
    },
    theme: {
      current: () => request('theme', 'current'),
      onChange(callback) {
        tarvio._onThemeChange = callback
      },
    },
    info: {
      orbId: () => request('info', 'orbId'),
      version: () => request('info', 'version'),
    },
  }

  // The frame may not use the clipboard, but most code copies this way.
  if (navigator.clipboard) navigator.clipboard.writeText = (text) => request('clipboard', 'write', { text: String(text) })

  // Orbs hold clicks back, as a dialog does with those on its card: then they are looked at where that happens.
  function hearAtEnd(type, hear) {
    addEventListener(type, hear)
    addEventListener(type, (event) => {
      for (const name of ['stopPropagation', 'stopImmediatePropagation']) {
        event[name] = () => {
          delete event.stopPropagation
          delete event.stopImmediatePropagation
          event[name]()
          if (event.currentTarget !== window) queueMicrotask(() => hear(event))
        }
      }
    }, true)
  }

  // The sandbox lets no form be sent, and so keeps its event back too, by which orbs learn that the user is done.
  function submit(form, submitter = null) {
    if (!form.noValidate && !submitter?.formNoValidate && !form.reportValidity()) return
    const isLeftToBrowser = form.dispatchEvent(new SubmitEvent('submit', { bubbles: true, cancelable: true, submitter }))
    const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method')
    if (isLeftToBrowser && method?.toLowerCase() === 'dialog') form.closest('dialog')?.close(submitter?.value)
  }
  const isSubmitter = ({ type }) => type === 'submit' || type === 'image'
  const submitterOf = (form) => [...form.elements].find(isSubmitter)
  HTMLFormElement.prototype.requestSubmit = function (submitter) {
    submit(this, submitter)
  }
  hearAtEnd('keydown', (event) => {
    const { key, target, isComposing, defaultPrevented } = event
    if (key !== 'Enter' || isComposing || defaultPrevented || !(target instanceof HTMLInputElement)) return
    const isPressed = /^(submit|image|button|reset|file|color)$/.test(target.type)
    if (target.form && !isPressed && !submitterOf(target.form)) submit(target.form)
  })

  // A link would replace the orb by an error page: even one to a place in the orb leads to the app's address.
  function follow(address) {
    if (address.startsWith('#')) return location.assign('about:srcdoc' + address)
    const url = URL.parse(address.startsWith('//') ? 'https:' + address : address)
    if (url && /^https?:$/.test(url.protocol)) post({ type: 'orb_open_link', url: url.href })
  }
  hearAtEnd('click', (event) => {
    if (event.defaultPrevented || !(event.target instanceof Element)) return
    const button = event.target.closest('button, input')
    if (button?.form && isSubmitter(button)) {
      event.preventDefault() // the browser would only complain
      return submit(button.form, button)
    }
    const link = event.target.closest('a[href]')
    if (!link) return
    event.preventDefault()
    follow(link.getAttribute('href'))
  })
  // Scripts open addresses by a link that they never put into the page, where nobody would hear the click.
  const { click } = HTMLElement.prototype
  HTMLAnchorElement.prototype.click = function () {
    if (this.isConnected) click.call(this)
    else follow(this.getAttribute('href') ?? '')
  }

  // Nobody looks into the console of an orb, and who is to mend it cannot see it.
  const fault = document.createElement('output')
  fault.style = 'position:fixed;inset:auto 8px 8px;z-index:9999;padding:8px;border-radius:8px;font:12px system-ui;background:#cf7f6f;color:#242422'
  fault.onclick = () => fault.remove()
  function showFault(error) {
    if (!error) return // the browser also tells of sizes that it settles a moment later
    fault.textContent = 'This orb has a fault: ' + (error.message ?? error) + '. Tell Tarvio in the chat to mend it.'
    document.documentElement.append(fault)
  }
  addEventListener('error', ({ error }) => showFault(error))
  addEventListener('unhandledrejection', ({ reason }) => showFault(reason))

  request('info', 'orbId').then(
    (answer) => {
      tarvio._orbId = answer?.orbId ?? null
      const missed = cronFires
      cronFires = []
      for (const data of missed) {
        if (!data.orbId || data.orbId === tarvio._orbId) dispatchEvent(new MessageEvent('message', { data }))
      }
    },
    () => {},
  )
  post({ type: 'orb_sdk_ready' })
})()</script>`
