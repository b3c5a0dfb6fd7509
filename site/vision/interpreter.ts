/**
 * Runs small neural networks, on the processor alone: that is quick enough for them, and every device has one. The
 * interpreter comes from a package, without its loader, which asks for a graphics card first and answers later.
 */
import type { LiteRt } from '@litertjs/core'

type Interpreter = LiteRt['liteRtWasm']
type Buffer = ReturnType<Interpreter['LiteRtTensorBuffer']['createManaged']>

export interface Files {
  interpreter: Interpreter
  environment: ReturnType<Interpreter['LiteRtEnvironment']['create']>
}

interface Network {
  /** Its outputs, in the order that the model names them. */
  run(input: Float32Array): Float32Array[]
  close(): void
}

/** What the interpreter's own script leaves on the page. */
declare const ModuleFactory: (options: Record<'print' | 'printErr', () => void>) => Promise<Interpreter>

export async function loadFiles(folder: string): Promise<Files> {
  const script = Object.assign(document.createElement('script'), { src: `${folder}/litert_wasm_compat_internal.js` })
  await new Promise((resolve, reject) => {
    script.onload = resolve
    script.onerror = () => reject(new Error(`Failed to fetch ${script.src}`))
    document.head.append(script)
  }).finally(() => script.remove())
  const silent = () => {}
  const interpreter = await ModuleFactory({ print: silent, printErr: silent })
  return { interpreter, environment: interpreter.LiteRtEnvironment.create(null) }
}

export async function loadNetwork({ interpreter, environment }: Files, address: string): Promise<Network> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`${address}: ${answer.status}`)
  const content = new Uint8Array(await answer.arrayBuffer())
  const memory = interpreter._malloc(content.length)
  interpreter.HEAPU8.set(content, memory)
  const model = interpreter.loadModel(environment, memory, content.length)
  const network = await interpreter.compileModel(environment, model, { accelerator: 'wasm' })
  const { LiteRtTensorBuffer, LiteRtTensorBufferType, LiteRtTensorBufferLockMode: reason } = interpreter
  const type = model.getInputTensorType(0, 0)
  const input = LiteRtTensorBuffer.createManaged(environment, LiteRtTensorBufferType.HOST_MEMORY, type, type.bytes())
  type.delete()

  function take(output: Buffer): Float32Array {
    const start = output.lock(reason.READ)
    const bytes = interpreter.HEAPU8.slice(start, start + output.packedSize())
    output.unlock()
    output.delete()
    return new Float32Array(bytes.buffer)
  }

  return {
    run(numbers) {
      const start = input.lock(reason.WRITE)
      interpreter.HEAPU8.set(new Uint8Array(numbers.buffer), start)
      input.unlock()
      return (network.run(0, [input]) as Buffer[]).map(take)
    },
    close() {
      for (const part of [input, network, model]) part.delete()
      interpreter._free(memory)
    },
  }
}
